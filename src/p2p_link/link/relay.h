// Connects a link through a relay, or through the P2P server itself. This is the last route that a
// client tries.
#pragma once

#include <string>

#include "p2p_link/link/gateway.h"
#include "p2p_link/link/packet_channel.h"
#include "p2p_link/link/route.h"

namespace p2p_link {

// Requests a relay from the P2P server, connects the channel to the relay and logs in there. Before
// the call, the channel must be connected to the P2P server.
RouteResult ConnectThroughRelay(PacketChannel& channel, const Destination& destination,
                                const GatewayResponse& gatewayResponse, const LinkOptions& options,
                                ConnectReport& report);

}  // namespace p2p_link
