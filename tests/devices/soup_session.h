// The camera's side of SOUP over TCP: login, live streams, control messages and virtual
// connections. Each virtual connection is served by a BubbleSession.
#pragma once

#include <tinyxml.h>

#include <map>
#include <memory>
#include <optional>

#include "test_devices/camera.h"

namespace test_devices {

class SoupSession : public Session {
 public:
  SoupSession(CameraState& state, Link& link);
  ~SoupSession() override;

  base::Clock::time_point SendDueData(base::Clock::time_point now) override;
  void SendLiveFrame(const MediaFrame& frame) override;

 protected:
  // These two functions define how a message is transmitted: here after a header with its size, and
  // in RelaySession as a WebSocket frame.
  size_t ConsumeMessage(std::string_view received) override;
  virtual void SendMessage(std::string_view head, std::string_view payload = {});

  void OnSoupMessage(std::string_view message);
  // Handles a request for recordings that isn't sent over a virtual connection.
  virtual void OnReplayRequest(const TiXmlElement&) {}

  CameraState& state_;
  std::optional<ClipPlayer> live_;

 private:
  class VirtualLink;

  void OnControlMessage(std::string_view text, std::string_view payload);
  void OnLogin(const TiXmlElement& login);
  void OnPtzRequest(const TiXmlElement& message);
  void OnStreamRequest(const TiXmlElement& request);
  void OnVirtualConnection(const TiXmlElement& message, std::string_view payload);

  void SendAnswer(const std::string& xml);

  bool loggedIn_ = false;
  std::map<int, std::unique_ptr<VirtualLink>> virtualLinks_;
};

}  // namespace test_devices
