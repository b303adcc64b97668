// Looks for one device on the local network.
#pragma once

#include <atomic>
#include <string>

#include "p2p_link/link/transport.h"

namespace p2p_link {

struct LanAnswer {
  enum Kind {
    kNone,
    kDevice,       // that takes links, at the address
    kOtherDevice,  // of the family that speaks SOUP: other libraries reach it
  };
  Kind kind = kNone;
  PeerAddress address;
};

// The ids of devices are numbers. Returns soon after stop has become true.
LanAnswer FindOnLan(const std::string& uid, const std::atomic<bool>& stop);

}  // namespace p2p_link
