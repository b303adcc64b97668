// The kinds of links, and the result codes of connection attempts, links and registrations.
#pragma once

namespace p2p_link {

enum class LinkType {
  kNone = 0,
  kUdp = 1,
  kTcp = 2,
  kHole = 4,
  kRelayUdp = 8,
  kRelayTcp = 16,
  kServer = 32,  // relayed by the P2P server
};

// Returns the code that applications receive for a kind of link: 100 to 106, or -1 for kNone.
int KindCode(LinkType type);
const char* KindName(LinkType type);

enum Result {
  kOk = 0,
  kFailed = -1,
  kBadArguments = -2,
  kInvalidData = -4,
  kClosed = -100,
  kClosedByPeer = -101,
  // Results for devices:
  kOnline = 200,
  kOffline = -200,
  kRegistrationFailed = -210,
  kSerialNumberUnknown = -211,
  kSerialNumberInvalid = -212,
  kGatewayHasNoAddress = -213,
  kGatewayNotUnderstood = -214,
  kGatewayBusy = -215,
  kDeviceLacksServer = -230,
  // The relay refused the log-in. A device also reports this if it can't reach the relay.
  kRelayRefused = -231,
  kGatewayUnreachable = -232,
  kNoNonce = -242,
  kNoSession = -244,
  kServerRefusesDevice = -245,
  kDeviceRelayTimeout = -260,
  // Results for clients:
  kGatewayFailed = -310,
  kDeviceNotRegistered = -311,
  kNotOnLan = -320,
  kOtherDevice = -321,  // the device speaks SOUP and needs another library
  kServerUnreachable = -330,
  kRelayUnreachable = -331,
  kDeviceUnreachable = -332,
  kHoleFailed = -350,
  kRelayLoginTimeout = -362,
  kNotOpened = -370,
  kUidUnknown = -380,
  kDeviceOffline = -381,
};

// Returns the text for a result code, or for a code that LinkTypeCode() has returned.
const char* ResultText(int code);

// Error codes in the P2P server's answers to clients.
enum ServerCode { kServerSaysUnknown = -10002, kServerSaysOffline = -10003 };

}  // namespace p2p_link
