// How clients and devices find each other on the local network.
#pragma once

#include <atomic>
#include <string>

#include "iot.h"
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

// What a device answers to such a search; empty if it is none. The address is the one that faces
// the asker.
std::string AnswerLanSearch(const std::string& question, const iot_init_info_t& device,
                            const PeerAddress& address);

}  // namespace p2p_link
