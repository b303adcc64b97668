// A simulated camera behind a router. It exchanges messages with one client over reliable UDP,
// either directly after hole punching or through a relay, and forwards them to a SoupCamera.
#pragma once

#include <atomic>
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
  PunchedDevice(uint16_t cameraPort, bool hasRelay, int lossInterval);
  ~PunchedDevice();

  uint16_t port() const { return udp_.port(); }

 private:
  void RunThread();
  void OnDatagram(std::string data);
  void OnFragment(std::string_view packet);
  void ForwardCameraMessage();
  void SendUnacknowledged();
  void Send(uint32_t command, const std::string& body);

  const uint16_t cameraPort_;
  const bool hasRelay_;
  const int lossInterval_;
  base::UdpSocket udp_;
  base::Socket tcp_;
  sockaddr_in client_{};

  uint32_t ticket_ = 0xFFFFFFF0;  // soon wraps around to 0
  int sentCount_ = 0;
  std::map<uint32_t, std::string> fragments_;  // the fragments of the client's current message
  uint32_t packId_ = 0;
  uint32_t lastPackId_ = 0;         // the last message that was forwarded to the camera
  std::string receivedFromCamera_;  // data that hasn't been sent to the client yet
  std::map<uint32_t, std::string> unacknowledged_;
  uint32_t ownPackId_ = 7;
  base::Clock::time_point nextRetransmit_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace device_link
