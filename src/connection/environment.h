// The parts of a connection that tests replace: the connectors, and the pauses between requests.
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
  // The pause after live video was closed, before the device is asked for other video.
  base::milliseconds afterClosingChannel{300};
  // The pause after a playback was stopped, before the device is asked for other video.
  base::milliseconds afterStoppingPlayback{50};
  // How long a download waits for its file name, because pages send the name after the download
  // request.
  base::milliseconds forDownloadPath{1800};
};

using ConnectorFactory =
    std::function<std::unique_ptr<DED2UManager>(DeviceLibrary, std::shared_ptr<DeviceEvents>)>;

std::unique_ptr<DED2UManager> MakeConnector(DeviceLibrary library,
                                            std::shared_ptr<DeviceEvents> events);

// Keeps the sessions of the P2P link library open for a while after their last connection has been
// closed, so that the page can reconnect quickly. Has an effect for as long as the returned object
// exists.
std::shared_ptr<void> KeepIdleSessionsOpen();

struct Environment {
  ConnectorFactory makeConnector = MakeConnector;
  RequestDelays delays;
  std::shared_ptr<void> idleSessions = KeepIdleSessionsOpen();
};

}  // namespace connection
