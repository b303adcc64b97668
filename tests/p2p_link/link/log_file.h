// Writes the log of the link library to a file while an object of this class exists.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "p2p_link/log.h"

class LogFile {
 public:
  LogFile() { p2p_link::linkLog.SetLogFile(path_, 100'000); }
  ~LogFile() {
    p2p_link::linkLog.SetLogFile("", 0);
    std::filesystem::remove(path_);
  }

  std::string ReadText() const {
    std::ifstream file(path_);
    return {std::istreambuf_iterator<char>(file), {}};
  }

 private:
  const std::filesystem::path path_ =
      std::filesystem::temp_directory_path() / ("link" + std::to_string(getpid()));
};
