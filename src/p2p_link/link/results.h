// How links are made, and what becomes of them.
#pragma once

namespace p2p_link {

enum class LinkType {
  kNone = 0,
  kUdp = 1,
  kTcp = 2,
  kHole = 4,
  kRelayUdp = 8,
  kRelayTcp = 16,
  kServer = 32,  // relayed by the server that introduces client and device
};

const char* KindName(LinkType type);

enum Result {
  kOk = 0,
  kFailed = -1,
  kInvalidData = -4,
  kClosed = -100,
  kClosedByPeer = -101,
  kDeviceUnreachable = -332,
};

}  // namespace p2p_link
