// A WebSocket relay and the camera behind it: the handshake, then SOUP in binary frames. Over this
// road the camera can send its live frames as control messages, and does so with its recordings.
#pragma once

#include "test_devices/soup_session.h"

namespace test_devices {

class RelaySession : public SoupSession {
 public:
  RelaySession(CameraState& state, Link& link) : SoupSession(state, link) {}

  base::Clock::time_point OnTime(base::Clock::time_point now) override;
  void SendLiveFrame(const MediaFrame& frame) override;

 private:
  size_t OnMessage(std::string_view received) override;
  size_t OnHttp(std::string_view received);
  void SendMessage(std::string_view head, std::string_view payload) override;
  void OnReplayRequest(const TiXmlElement& request) override;
  void SendMedia(const char* element, const Clip& clip, const MediaFrame& frame);

  enum class Handshake { kAwaited, kAsked, kAnswered };

  Handshake handshake_ = Handshake::kAwaited;
  std::string answer_;         // to the handshake
  std::vector<int> channels_;  // of the replay
  std::optional<ClipPlayer> replay_;
};

}  // namespace test_devices
