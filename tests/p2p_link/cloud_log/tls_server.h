// An HTTPS server on loopback with a certificate of its own, for "localhost" and the names in front
// of it that it is asked to have. One request a connection, one connection at a time.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/socket.h"

namespace test_devices {

class TlsServer {
 public:
  // Gets the request line, the headers and the body, and gives the whole answer.
  using Answer = std::function<std::string(const std::string& request)>;

  explicit TlsServer(Answer answer, const std::vector<std::string>& names = {});
  ~TlsServer();

  std::string host() const { return "localhost:" + std::to_string(port_); }
  std::string url() const { return "https://" + host(); }
  // The file that makes a client trust the server.
  const std::string& certificateFile() const { return certificateFile_; }

 private:
  void Serve();

  struct Identity;
  const std::unique_ptr<Identity> identity_;
  const Answer answer_;
  std::string certificateFile_;
  base::Socket listener_;
  uint16_t port_ = 0;
  std::atomic<bool> stop_{false};
  std::thread thread_;
};

}  // namespace test_devices
