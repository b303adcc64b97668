// Finds a way to a device.
#pragma once

#include <string>

#include "p2p_link/link.h"
#include "p2p_link/link/lan_search.h"
#include "p2p_link/link/options.h"
#include "p2p_link/link/packet_channel.h"
#include "p2p_link/link/results.h"

namespace p2p_link {

struct Destination {
  std::string uid;   // may be empty, or
  std::string host;  // this one
  uint16_t port = 0;
  base::milliseconds relayLoginLimit{0};
};

struct Route {
  int result = kFailed;
  LinkType type = LinkType::kNone;
};

base::milliseconds Since(base::Clock::time_point start);

// Tries the given address, the local network, a punched hole and a relay, as far as the options
// allow. With success the channel is connected with the device; the link isn't open yet.
Route FindRoute(PacketChannel& channel, const Destination& destination, const LinkOptions& options,
                LanSearch& lanSearch, ConnectReport& report);

}  // namespace p2p_link
