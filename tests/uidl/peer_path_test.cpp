// Tests which address a session sends its messages to.
#include "uidl/link/peer_path.h"

#include <gtest/gtest.h>

namespace uidl {
namespace {

// The peer's router has given the session another port or another address.
TEST(PeerPath, FollowsThePeerToItsNewAddress) {
  const RandomId id{0x12345678, 0x9ABCDEF0};
  constexpr char kPeer[] = "10.0.0.5";
  constexpr char kOtherHost[] = "10.0.0.6";
  struct {
    const char* description;
    RouteKind route;
    RandomId messageId;
    const char* sender;
    bool isFollowed;
  } const kCases[] = {
      {"P2P, new port", RouteKind::kP2p, id, kPeer, true},
      {"P2P, new address", RouteKind::kP2p, id, kOtherHost, true},
      {"LAN, new port", RouteKind::kLan, id, kPeer, true},
      {"LAN, new address", RouteKind::kLan, id, kOtherHost, false},
      {"LAN, another id", RouteKind::kLan, {id.first, 1}, kPeer, false},
      {"relay", RouteKind::kRelay, id, kPeer, false},
  };
  for (const auto& test : kCases) {
    SessionIdentity identity(Role::kDevice, "KITDEVICE00000000001", id);
    PeerPath path(identity);
    const sockaddr_in first = *base::ParseIpv4(kPeer, 5000);
    const sockaddr_in next = *base::ParseIpv4(test.sender, 6000);
    path.SetRoute(test.route, {nullptr, first});
    Message alive(MSG_ALIVE_FROM_CLIENT, kToDevice, 24);
    alive.SetByte(3, Message::kHasRandomId | alive.flags());
    alive.SetId(16, test.messageId);
    path.UpdatePeerAddress(alive, {nullptr, next});
    EXPECT_TRUE(IsSameAddress(path.destination().address, test.isFollowed ? next : first))
        << test.description;
  }
}

}  // namespace
}  // namespace uidl
