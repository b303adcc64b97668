// Simulates servers and devices that answer datagrams.
#pragma once

#include <functional>
#include <string>
#include <thread>

#include "base/udp.h"

namespace test_devices {

// Returns a port on which no program listens, neither over UDP nor over TCP.
uint16_t FindFreePort();

// Sends an empty datagram to the socket. A thread that is waiting for datagrams then returns, and
// can check whether it should stop.
void WakeReader(base::UdpSocket& socket);

// Answers datagrams until this object is destroyed. If the answer is empty, nothing is sent.
class UdpPeer {
 public:
  using Answer = std::function<std::string(const std::string& request)>;

  UdpPeer(Answer answer, uint16_t port = 0, const char* multicastGroup = nullptr);
  ~UdpPeer();

  uint16_t port() const { return socket_.port(); }

 private:
  void RunThread();

  const Answer answer_;
  base::UdpSocket socket_;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace test_devices
