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
  std::string uid;   // the device's id; can be empty if "host" is set
  std::string host;  // the device's address; can be empty if "uid" is set
  uint16_t port = 0;
  base::milliseconds relayLoginTimeout{0};
};

struct RouteResult {
  int result = kFailed;
  LinkType type = LinkType::kNone;
};

base::milliseconds TimeSince(base::Clock::time_point start);

// Connects the channel to a device. Tries these routes one after another, as far as the options
// allow them: the given address, the local network, hole punching, and a relay. After this, the
// caller must still open the link.
RouteResult ConnectByBestRoute(PacketChannel& channel, const Destination& destination,
                               const LinkOptions& options, LanSearch& lanSearch,
                               ConnectReport& report);

}  // namespace p2p_link
