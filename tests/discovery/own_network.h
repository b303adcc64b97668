// A network with nobody else in it, for tests that send to everyone.
#pragma once

#include <functional>
#include <string>
#include <thread>

#include "base/udp.h"

// Moves the process into a network namespace of its own, where every address is this machine. Call
// it before any thread runs. False where the system doesn't allow that.
bool EnterOwnNetwork();

// Answers datagrams until it ends. An empty answer is none.
class UdpPeer {
 public:
  using Answer = std::function<std::string(const std::string& question)>;

  UdpPeer(Answer answer, uint16_t port = 0, const char* group = nullptr);
  ~UdpPeer();

  uint16_t port() const { return socket_.port(); }

 private:
  void Run();

  const Answer answer_;
  base::UdpSocket socket_;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};
