// Finds the cloud server that a device is registered with, and asks it where the device is.
#pragma once

#include "discovery/lan_address.h"

namespace discovery {

// The gateway knows it, or the servers themselves do: the newest registration counts.
Address FindCloudServer(const std::string& id, const Stop& stop);

// The public address at which the device's router lets the bubble protocol in.
Address FindPublicBubble(const std::string& id, const sockaddr_in& cloudServer, const Stop& stop);

}  // namespace discovery
