#include "uidl/link/hole_punching.h"

#include <algorithm>

#include "uidl.h"

namespace uidl {
namespace {

constexpr uint8_t kRefuses = 2;  // flag of a side that has no free session

std::vector<sockaddr_in> ReadAddresses(const Message& punch, size_t at, int count) {
  std::vector<sockaddr_in> addresses;
  for (; count > 0; --count, at += kAddressSize) {
    if (punch.Address(at).sin_port != 0) addresses.push_back(punch.Address(at));
  }
  return addresses;
}

}  // namespace

// 36 outside, 52 four at home; 132 eight more outside, in the longest form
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

// 16 uid, 36 random id; for older peers the short one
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
    // Opens the way through this side's router.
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
    if (!link.options().sendsProbes) break;  // the first one is the latest
  }
  if (!link.options().usesLan) return;
  const auto own = link.kit().LocalAddresses();
  for (const sockaddr_in& home : HomeAddresses(punch)) {
    // Homes use the same addresses: this side would meet itself.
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
