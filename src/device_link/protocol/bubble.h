// Connects directly to a device over TCP and uses the bubble protocol.
#pragma once

#include <condition_variable>
#include <mutex>

#include "base/verify_token.h"
#include "device_link/bubble/motion_poller.h"
#include "device_link/bubble/stream_client.h"
#include "device_link/bubble/vcon.h"
#include "device_link/protocol/pending_request.h"
#include "device_link/protocol/protocol.h"

namespace device_link {

class ProtocolBubble final : public Protocol {
 public:
  explicit ProtocolBubble(ProtocolSink& sink);
  ~ProtocolBubble() override { Close(); }

  const char* ProtoName() const override { return "bubble"; }

  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override;
  void Close() override;

  LoginResult CheckUser(const std::string& user, const std::string& password) override;
  int getChannelCount() override;
  std::optional<_tagStreamDes> getStreamDes() override;
  int OpenChannel(int channel, int stream, bool open) override;
  int PtzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, int8_t speedOrPreset,
              int8_t presetOption) override;

  int startMotionDetection() override;
  int stopMotionDetection() override;

  int VconCreate(int vcon, const std::string& program) override;
  int VconSend(int vcon, std::span<const uint8_t> data) override;
  int VconDestroy(int vcon) override;
  bool UsesSeparateConnectionForEachVcon() const override { return true; }

 private:
  // Called on the thread that receives the device's packets:
  void OnPacket(const bubble::Packet& packet);
  void OnCommandMsg(std::span<const uint8_t> message);
  void OnCommandData(const bubble::Packet& packet);
  void OnConnectionEnd(bool wasLost);

  std::optional<int> SendRequest(const std::string& message, PendingRequest<int>& request,
                                 std::chrono::seconds timeout);

  ProtocolSink& sink_;

  // The picture size of the last key frame, for frames that don't contain a size. Used only by the
  // receive thread.
  unsigned int lastWidth_ = 0;
  unsigned int lastHeight_ = 0;

  std::mutex mutex_;
  std::condition_variable answered_;
  // Guarded by mutex_:
  base::Login login_{.user = "admin", .password = {}};  // replaced when the device accepts a login

  PendingRequest<int> loginRequest_;
  PendingRequest<int> channelCountRequest_;

  VconOverBubble vcons_;
  bubble::CIpcMotionDetection motion_;
  bubble::CNetClient client_;
};

}  // namespace device_link
