// The camera's side of the bubble protocol. A client uses one connection for live streams, and
// others for record search, replay and data channels.
#pragma once

#include <optional>

#include "test_devices/camera.h"

namespace test_devices {

class BubbleSession : public Session {
 public:
  BubbleSession(CameraState& state, Link& link) : Session(link), state_(state) {}

  base::Clock::time_point SendDueData(base::Clock::time_point now) override;
  void SendLiveFrame(const MediaFrame& frame) override;

 private:
  size_t ConsumeMessage(std::string_view received) override;
  size_t OnHttpRequest(std::string_view received);
  size_t OnPacket(std::string_view received);

  void SendStreamList(int channel);
  void SendFoundRecordings(std::string_view request);

  // Each of these functions handles the content of one packet. They return false if the content is
  // malformed.
  bool OnLivePacket(int type, std::string_view payload);
  bool OnReplayPacket(int type, std::string_view payload);
  bool OnCommand(std::string_view message);

  void OpenStream(int channel, int stream, bool opens);
  void StartReplay(const std::vector<uint32_t>& channelMask, uint32_t type, int64_t start,
                   int64_t end);

  void SendAnswer(int type, std::string_view payload);
  void SendCommandAnswer(int kind, uint32_t value);
  void SendPacket(char magic, int type, int64_t ms, std::string_view payload,
                  std::string_view data = {});
  void SendReplayFrame(const MediaFrame& frame);

  CameraState& state_;
  // True after the first HTTP request or bubble packet. If other data arrives first, the connection
  // is a data channel.
  bool speaksBubble_ = false;
  bool loggedIn_ = false;
  std::optional<ClipPlayer> live_;
  std::optional<ClipPlayer> replay_;
};

}  // namespace test_devices
