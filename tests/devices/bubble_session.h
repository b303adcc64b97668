// The camera's side of the bubble protocol: live streams and, on links of their own, record search,
// replay and the data channel.
#pragma once

#include <optional>

#include "test_devices/camera.h"

namespace test_devices {

class BubbleSession : public Session {
 public:
  BubbleSession(CameraState& state, Link& link) : Session(link), state_(state) {}

  base::Clock::time_point OnTime(base::Clock::time_point now) override;
  void SendLiveFrame(const MediaFrame& frame) override;

 private:
  size_t OnMessage(std::string_view received) override;
  size_t OnHttp(std::string_view received);
  size_t OnPacket(std::string_view received);

  void SendStreamList(int channel);
  void Search(std::string_view request);

  // Each handles what follows the clock in a packet of its link's kind; false when it isn't shaped
  // as it should be.
  bool OnLivePacket(int type, std::string_view payload);
  bool OnReplayPacket(int type, std::string_view payload);
  bool OnCommand(std::string_view message);

  void OpenStream(int channel, int stream, bool open);
  void StartReplay(const std::vector<uint32_t>& channelMask, uint32_t type, int64_t start,
                   int64_t end);

  void Answer(int type, std::string_view payload);
  void AnswerCommand(int kind, uint32_t value);
  void SendPacket(char magic, int type, int64_t ms, std::string_view payload,
                  std::string_view data = {});
  void SendReplayFrame(const MediaFrame& frame);

  CameraState& state_;
  bool begun_ = false;  // the first request decides whether this is a data channel
  bool loggedIn_ = false;
  std::optional<ClipPlayer> live_;
  std::optional<ClipPlayer> replay_;
};

}  // namespace test_devices
