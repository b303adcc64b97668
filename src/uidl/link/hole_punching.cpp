#include "uidl/link/hole_punching.h"

#include <algorithm>

#include "uidl.h"

namespace uidl {
namespace {

constexpr uint8_t kRefuses = 2;  // flag in the messages of a device that has no free session

std::vector<sockaddr_in> ReadAddresses(const Message& punch, size_t at, int count) {
  std::vector<sockaddr_in> addresses;
  for (; count > 0; --count, at += kAddressSize) {
    if (punch.Address(at).sin_port != 0) addresses.push_back(punch.Address(at));
  }
  return addresses;
}

}  // namespace

// Fields of a punch request (MSG_P2P_PUNCH_TO), by byte offset:
//    36  the peer's public address
//    52  four local addresses of the peer
//   132  eight more public addresses, only in the longest form of the message
std::vector<sockaddr_in> HomeAddresses(const Message& punch) {
  return ReadAddresses(punch, 52, 4);
}

std::vector<sockaddr_in> OutsideAddresses(const Message& punch) {
  constexpr size_t kLongestForm = 308;
  constexpr size_t kMost = 8;
  std::vector<sockaddr_in> addresses = ReadAddresses(punch, 36, 1);
  if (punch.size() < kLongestForm) return addresses;
  for (const sockaddr_in& one : ReadAddresses(punch, 132, 8)) {
    const auto isIt = [&](const sockaddr_in& other) { return IsSame(one, other); };
    if (std::ranges::none_of(addresses, isIt) && addresses.size() < kMost) addresses.push_back(one);
  }
  return addresses;
}

// A punch message has the uid at offset 16 and the session's random id at offset 36. Older peers
// get only the id's lowest 16 bits.
Message MakeKnock(Link& link, Command command) {
  Message knock(command, kToPeer, link.hasOldPeer() ? 40 : 44);
  knock.Set(16, link.uid());
  if (link.hasOldPeer()) {
    knock.Set(36, link.id().Short().first);
  } else {
    knock.Set(36, link.id());
  }
  if (!link.MakeRoom()) knock.SetByte(11, kRefuses);
  return knock;
}

void Knock(Link& link, Command command, const Peer& to, uint16_t sequence) {
  if (command != MSG_KNOCK_RR && link.options().sendsProbes) {
    // The peer ignores this probe. It only makes this side's router accept packets from the peer.
    Message probe(MSG_PROBE, kToPeer, 40);
    probe.Set(16, link.uid());
    probe.Set(36, link.id().first);
    for (int i = 0; i < 2; ++i) link.kit().Send(probe, to);
  }
  Message knock = MakeKnock(link, command);
  knock.Set16(6, sequence);
  if (command != MSG_KNOCK_RR) link.ExpectAnswer(Road::kP2p);
  link.kit().Send(knock, to);
}

void KnockWhereToldTo(Link& link, const Message& punch) {
  for (const sockaddr_in& outside : OutsideAddresses(punch)) {
    Knock(link, MSG_KNOCK, {nullptr, outside});
    if (!link.options().sendsProbes) break;  // use only the first address, which is the newest
  }
  if (!link.options().usesLan) return;
  const auto own = link.kit().LocalAddresses();
  for (const sockaddr_in& home : HomeAddresses(punch)) {
    // Local networks often use the same addresses. If the peer has this machine's address, a punch
    // message would only come back to this machine.
    const auto isIt = [&](const sockaddr_in& other) { return IsSame(home, other); };
    if (std::ranges::none_of(own, isIt)) Knock(link, MSG_KNOCK, {nullptr, home});
  }
}

void OnKnock(Link& link, const Message& message, const Peer& from) {
  constexpr uint8_t kRefusingProtocol = 7;
  const bool isRefusal = link.role() == Role::kClient && message.Byte(11) & kRefuses &&
                         message.Byte(2) >= kRefusingProtocol;
  if (isRefusal && link.status() == kInvalidSession) return link.Refuse(UIDL_ER_DEVICE_FULL);
  switch (message.command()) {
    case MSG_KNOCK:
      return Knock(link, MSG_KNOCK_R, from);
    case MSG_KNOCK_R:
      Knock(link, MSG_KNOCK_RR, from, message.Number16(6));
      return link.OpenDirectRoad(message, from);
    default:
      return link.OpenDirectRoad(message, from);
  }
}

}  // namespace uidl
