// What tests exchange: the way to devices, and the waits.
#pragma once

#include <functional>
#include <memory>

#include "base/clock.h"
#include "connection/connect_plan.h"
#include "connection/connector.h"

namespace connection {

// What devices and pages need between two requests.
struct Waits {
  base::milliseconds afterRequest{10};
  base::milliseconds betweenOpenings{50};       // attempts to open a channel
  base::milliseconds afterClosingChannel{300};  // before the device is asked for another one
  base::milliseconds afterStoppingPlayback{50};
  base::milliseconds forDownloadPath{1800};  // a page names the file after it has asked for it
};

using ConnectorFactory =
    std::function<std::unique_ptr<DED2UManager>(Library, std::shared_ptr<DeviceEvents>)>;

std::unique_ptr<DED2UManager> MakeConnector(Library library, std::shared_ptr<DeviceEvents> events);

// Devices stay connected for a while after their last connection, as long as somebody holds this.
std::shared_ptr<void> HoldDevices();

struct Environment {
  ConnectorFactory makeConnector = MakeConnector;
  Waits waits;
  std::shared_ptr<void> devices = HoldDevices();
};

}  // namespace connection
