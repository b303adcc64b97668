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
  kRelayLoginRefused = -231,
  kGatewayFailed = -310,
  kDeviceNotRegistered = -311,
  kNotOnLan = -320,
  kOtherDevice = -321,  // of the family that other libraries reach
  kServerUnreachable = -330,
  kRelayUnreachable = -331,
  kDeviceUnreachable = -332,
  kHoleFailed = -350,
  kRelayLoginTimeout = -362,
  kUidUnknown = -380,
  kDeviceOffline = -381,
};

// What servers say.
enum ServerCode { kServerSaysUnknown = -10002, kServerSaysOffline = -10003 };

}  // namespace p2p_link
