// The last way to a device: everything goes through a relay, or through the server that introduces.
#pragma once

#include <string>

#include "p2p_link/link/gateway.h"
#include "p2p_link/link/packet_channel.h"
#include "p2p_link/link/route.h"

namespace p2p_link {

// The channel is connected with the server, and then with what relays.
Route JoinRelay(PacketChannel& channel, const Destination& destination,
                const Introduction& introduction, const LinkOptions& options,
                ConnectReport& report);

}  // namespace p2p_link
