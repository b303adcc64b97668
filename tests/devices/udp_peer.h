// Stands for servers and devices that answer datagrams.
#pragma once

#include <functional>
#include <string>
#include <thread>

#include "base/udp.h"

namespace test_devices {

// A port that nobody listens on, by datagrams or over TCP.
uint16_t FreePort();

// Whoever waits for datagrams there sees at once that it is to stop.
void WakeReader(base::UdpSocket& socket);

// Answers until it ends. An empty answer is none.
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

}  // namespace test_devices
