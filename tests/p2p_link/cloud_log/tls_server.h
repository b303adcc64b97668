// An HTTPS server on loopback. It has its own certificate, which is valid for "localhost" and for
// NAME.localhost with each of the given names. The server handles one connection at a time, and one
// request in each connection.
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
  // Receives a complete request and returns the complete response, both with their headers.
  using RequestHandler = std::function<std::string(const std::string& request)>;

  explicit TlsServer(RequestHandler handler, const std::vector<std::string>& names = {});
  ~TlsServer();

  std::string host() const { return "localhost:" + std::to_string(port_); }
  std::string url() const { return "https://" + host(); }
  // Returns the path of the server's certificate. Clients have to trust this certificate.
  const std::string& certificateFile() const { return certificateFile_; }

 private:
  void RunServer();

  struct Identity;
  const std::unique_ptr<Identity> identity_;
  const RequestHandler handler_;
  std::string certificateFile_;
  base::Socket listener_;
  uint16_t port_ = 0;
  std::atomic<bool> stop_{false};
  std::thread thread_;
};

}  // namespace test_devices
