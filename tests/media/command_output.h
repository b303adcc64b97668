// Runs a command, such as ffmpeg or ffprobe, and returns its output.
#pragma once

#include <cstdio>
#include <memory>
#include <string>

inline std::string GetCommandOutput(const std::string& command) {
  const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
  std::string output;
  char buffer[65536];
  while (const size_t size = fread(buffer, 1, sizeof buffer, pipe.get()))
    output.append(buffer, size);
  return output;
}
