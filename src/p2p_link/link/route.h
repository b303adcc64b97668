// Tries all routes from a client to a device.
#pragma once

#include <string>

#include "p2p_link/link.h"
#include "p2p_link/link/lan_search.h"
#include "p2p_link/link/options.h"
#include "p2p_link/link/packet_channel.h"
#include "p2p_link/link/results.h"

namespace p2p_link {

struct Destination {
  std::string uid;   // the device's id; may be empty if there is a host
  std::string host;  // the device's address; may be empty if there is an id
  uint16_t port = 0;
  base::milliseconds relayLoginTimeout{0};
};

struct RouteResult {
  int result = kFailed;
  LinkType type = LinkType::kNone;
};

base::milliseconds TimeSince(base::Clock::time_point start);

// Tries the given address, the local network, hole punching and a relay, as far as the options
// allow. On success, the channel is connected to the device, but the link isn't open yet.
RouteResult ConnectByBestRoute(PacketChannel& channel, const Destination& destination,
                               const LinkOptions& options, LanSearch& lanSearch,
                               ConnectReport& report);

}  // namespace p2p_link
