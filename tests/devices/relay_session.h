// A WebSocket relay with a camera behind it. After the handshake, binary frames contain SOUP
// messages. Recordings are sent as control messages, and live frames optionally, too.
#pragma once

#include "test_devices/soup_session.h"

namespace test_devices {

class RelaySession : public SoupSession {
 public:
  RelaySession(CameraState& state, Link& link) : SoupSession(state, link) {}

  base::Clock::time_point SendDueData(base::Clock::time_point now) override;
  void SendLiveFrame(const MediaFrame& frame) override;

 private:
  size_t ConsumeMessage(std::string_view received) override;
  size_t OnHttpRequest(std::string_view received);
  void SendMessage(std::string_view head, std::string_view payload) override;
  void OnReplayRequest(const TiXmlElement& request) override;
  void SendMediaMessage(const char* element, const Clip& clip, const MediaFrame& frame);

  enum class Handshake { kAwaited, kRequested, kAnswered };

  Handshake handshake_ = Handshake::kAwaited;
  std::string handshakeAnswer_;  // the HTTP response that SendDueData sends
  std::vector<int> channels_;    // the channels of the current replay
  std::optional<ClipPlayer> replay_;
};

}  // namespace test_devices
