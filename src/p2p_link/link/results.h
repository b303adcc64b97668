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
  kServer = 32,  // the P2P server itself is the relay
};

// Returns the code that applications receive for a kind of link: 100 to 106, or -1 for kNone.
int LinkTypeCode(LinkType type);
const char* LinkTypeName(LinkType type);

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
  kGatewayNameUnresolved = -213,
  kGatewayResponseInvalid = -214,
  kGatewayBusy = -215,
  kServerUnreachableForDevice = -230,
  // The relay refused the log-in. A device also reports this if it can't reach the relay.
  kRelayRefused = -231,
  kGatewayUnreachable = -232,
  kNoNonce = -242,
  kNoSession = -244,
  kServerRefusedDevice = -245,
  kDeviceRelayTimeout = -260,
  // Results for clients:
  kGatewayFailed = -310,
  kDeviceNotRegistered = -311,
  kNotOnLan = -320,
  kSoupDevice = -321,  // the device speaks SOUP and needs another library
  kServerUnreachable = -330,
  kRelayUnreachable = -331,
  kDeviceUnreachable = -332,
  kHolePunchingFailed = -350,
  kRelayLoginTimeout = -362,
  kLinkNotOpened = -370,
  kUidUnknown = -380,
  kDeviceOffline = -381,
};

// Returns the name of a result code, or of a code that LinkTypeCode() has returned.
const char* ResultText(int code);

// Error codes in the P2P server's answers to clients.
enum ServerCode { kServerReportsUnknownUid = -10002, kServerReportsOffline = -10003 };

}  // namespace p2p_link
