// The camera's side of SOUP over TCP: log-in, live streams, control messages and virtual
// connections, behind which stands what a BubbleSession offers.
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

  base::Clock::time_point OnTime(base::Clock::time_point now) override;
  void SendLiveFrame(const MediaFrame& frame) override;

 private:
  class VirtualLink;

  size_t OnMessage(std::string_view received) override;
  void OnControl(std::string_view text, std::string_view payload);
  void OnLogin(const TiXmlElement& login);
  void OnStreamRequest(const TiXmlElement& request);
  void OnVirtualConnection(const TiXmlElement& message, std::string_view payload);

  void Answer(const std::string& xml);

  CameraState& state_;
  bool loggedIn_ = false;
  std::optional<ClipPlayer> live_;
  std::map<int, std::unique_ptr<VirtualLink>> virtualLinks_;
};

}  // namespace test_devices
