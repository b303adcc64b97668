#include "p2p_link/link/results.h"

namespace p2p_link {

const char* KindName(LinkType type) {
  switch (type) {
    case LinkType::kUdp:
      return "IpUdp";
    case LinkType::kTcp:
      return "IpTcp";
    case LinkType::kHole:
      return "Hole";
    case LinkType::kRelayUdp:
      return "TurnUdp";
    case LinkType::kRelayTcp:
      return "TurnTcp";
    case LinkType::kServer:
      return "P2PTurnUdp";
    case LinkType::kNone:
      break;
  }
  return "Failed";
}

}  // namespace p2p_link
