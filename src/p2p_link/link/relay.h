// The last way to a device: everything goes through a relay, or through the server that introduces.
#pragma once

#include <string>

#include "p2p_link/link/gateway.h"
#include "p2p_link/link/packet_channel.h"
#include "p2p_link/link/results.h"

namespace p2p_link {

struct RelayedWay {
  int result = 0;
  LinkType type = LinkType::kNone;
  sockaddr_in relay{};  // empty when the server relays
};

// The channel is connected with the server, and then with what relays.
RelayedWay JoinRelay(PacketChannel& channel, const std::string& uid,
                     const Introduction& introduction);

}  // namespace p2p_link
