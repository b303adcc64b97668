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

// 100 to 106, or -1 when there is no link.
int KindCode(LinkType type);
const char* KindName(LinkType type);

enum Result {
  kOk = 0,
  kFailed = -1,
  kBadArguments = -2,
  kInvalidData = -4,
  kClosed = -100,
  kClosedByPeer = -101,
  // Of devices:
  kOnline = 200,
  kOffline = -200,
  kRegistrationFailed = -210,
  kSerialNumberUnknown = -211,
  kSerialNumberInvalid = -212,
  kGatewayHasNoAddress = -213,
  kGatewayNotUnderstood = -214,
  kGatewayBusy = -215,
  kDeviceLacksServer = -230,
  kRelayRefused = -231,  // the log-in; to devices also the connection
  kGatewayUnreachable = -232,
  kNoNonce = -242,
  kNoSession = -244,
  kServerRefusesDevice = -245,
  kDeviceRelayTimeout = -260,
  // Of clients:
  kGatewayFailed = -310,
  kDeviceNotRegistered = -311,
  kNotOnLan = -320,
  kOtherDevice = -321,  // of the family that other libraries reach
  kServerUnreachable = -330,
  kRelayUnreachable = -331,
  kDeviceUnreachable = -332,
  kHoleFailed = -350,
  kRelayLoginTimeout = -362,
  kNotOpened = -370,
  kUidUnknown = -380,
  kDeviceOffline = -381,
};

// Of any code, kinds of links included.
const char* ResultText(int code);

// What servers say.
enum ServerCode { kServerSaysUnknown = -10002, kServerSaysOffline = -10003 };

}  // namespace p2p_link
