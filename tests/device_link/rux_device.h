// A simulated camera behind a router. It exchanges messages with one client over RUX, either
// directly after hole punching or through a relay, and forwards them to a SoupCamera.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/udp.h"
#include "rux.h"
#include "rux/core/packet.h"

namespace device_link {

class RuxDevice final : IRuxTcpSink {
 public:
  // With a relay, the device waits until OpenChannel is called. Without a relay, it waits for the
  // client's punch message.
  RuxDevice(uint16_t cameraPort, rux::Version version, std::optional<sockaddr_in> relay = {});
  ~RuxDevice();

  uint16_t port() const { return port_; }
  // Sends a datagram, so that the device's router accepts answers from this address.
  void Send(const std::string& data, const sockaddr_in& to) { udp_.Send(data, to); }
  void OpenChannel(const std::string& name);

 private:
  void RunThread();
  void AnswerPunch();
  void ForwardCameraMessages();
  void ChangeState(const std::function<void()>& change);
  void WaitUntil(const std::function<bool()>& condition);

  void OnStreamConnect(IRuxTcp* stream, int result) override;
  void OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) override;
  void OnStreamBroken(IRuxTcp*) override { tcp_.Shutdown(); }

  const uint16_t cameraPort_;
  const rux::Version version_;
  const std::optional<sockaddr_in> relay_;
  base::UdpSocket udp_;
  const uint16_t port_ = udp_.port();
  base::Socket tcp_;
  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::string channelName_;
  IRuxTcp* stream_ = nullptr;

  std::thread thread_;
};

}  // namespace device_link
