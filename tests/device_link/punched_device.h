// A simulated camera behind a router. It exchanges messages with one client over reliable UDP,
// either directly after hole punching or through a relay, and forwards them to a SoupCamera.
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
  // If hasRelay is true, the device accepts only datagrams that a relay has forwarded. Every
  // lossInterval-th datagram that the device sends is lost.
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

  uint32_t ticket_ = 0xFFFFFFF0;  // soon wraps around to 0
  int sent_ = 0;
  std::map<uint32_t, std::string> pieces_;  // the fragments of the client's current message
  uint32_t packId_ = 0;
  uint32_t lastPackId_ = 0;  // the last message that was forwarded to the camera
  std::string received_;     // data from the camera
  std::map<uint32_t, std::string> unacknowledged_;
  uint32_t ownPackId_ = 7;
  base::Clock::time_point repeat_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace device_link
