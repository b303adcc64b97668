// Opens a way through the routers in front of client and device: both send datagrams to every
// address that the other may have, until one gets through.
#pragma once

#include <string>

#include "p2p_link/link/gateway.h"
#include "p2p_link/link/packet_channel.h"

namespace p2p_link {

struct PunchedWay {
  int result = 0;
  sockaddr_in device{};       // where it is heard from
  sockaddr_in otherDevice{};  // the second address that it has told
};

// The channel is connected with the server.
PunchedWay Punch(PacketChannel& channel, const std::string& uid, const Introduction& introduction);

}  // namespace p2p_link
