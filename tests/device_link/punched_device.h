// A camera behind a router, for tests: it speaks reliable UDP to one client, who reaches it through
// a hole or a relay, and passes each message on to a SoupCamera.
#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <thread>

#include "base/udp.h"

namespace device_link {

class PunchedDevice {
 public:
  // With a relay in front, it takes only what a relay passes on. Every loss-th datagram that it
  // sends gets lost.
  PunchedDevice(uint16_t camera, bool hasRelay, int loss);
  ~PunchedDevice();

  uint16_t port() const { return udp_.port(); }

 private:
  void Run();
  void OnDatagram(std::string data);
  void OnPiece(std::string_view packet);
  void ReadCamera();
  void SendMessage();
  void Send(uint32_t command, const std::string& body);

  const uint16_t camera_;
  const bool hasRelay_;
  const int loss_;
  base::UdpSocket udp_;
  base::Socket tcp_;
  sockaddr_in client_{};

  uint32_t ticket_ = 0xFFFFFFF0;  // runs over its end
  int sent_ = 0;
  std::map<uint32_t, std::string> pieces_;  // of the message that comes
  uint32_t packId_ = 0;
  uint32_t lastPackId_ = 0;  // passed on already
  std::string received_;     // from the camera
  std::map<uint32_t, std::string> unacknowledged_;
  uint32_t ownPackId_ = 7;
  base::Clock::time_point repeat_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace device_link
