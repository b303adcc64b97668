// Settings of a connection that tests replace: how connectors are created, and how long the pauses
// between requests are.
#pragma once

#include <functional>
#include <memory>

#include "base/clock.h"
#include "connection/connect_plan.h"
#include "connection/connector.h"

namespace connection {

// The pauses that devices and pages need between two requests.
struct RequestDelays {
  base::milliseconds afterRequest{10};
  // The pause between two attempts to open live video.
  base::milliseconds betweenOpenAttempts{50};
  // The pause between closing live video and requesting other video.
  base::milliseconds afterClosingChannel{300};
  // The pause between stopping a playback and requesting other video.
  base::milliseconds afterStoppingPlayback{50};
  // How long a seek waits for the first picture of the previous seek.
  base::milliseconds forFirstPicture{300};
  // How long a download waits for its file name, because pages can send the name shortly after the
  // download request.
  base::milliseconds forDownloadPath{1800};
};

using ConnectorFactory =
    std::function<std::unique_ptr<DED2UManager>(DeviceLibrary, std::shared_ptr<DeviceEvents>)>;

std::unique_ptr<DED2UManager> MakeConnector(DeviceLibrary library,
                                            std::shared_ptr<DeviceEvents> events);

// Keeps unused p2p_link sessions open for 30 seconds, so that the page can reconnect quickly. Lasts
// as long as the returned object exists.
std::shared_ptr<void> KeepIdleSessionsOpen();

struct Environment {
  ConnectorFactory makeConnector = MakeConnector;
  RequestDelays delays;
  std::shared_ptr<void> idleSessions = KeepIdleSessionsOpen();
};

}  // namespace connection
