#include "uidl/link/hole_punching.h"

#include <algorithm>

#include "uidl.h"

namespace uidl {
namespace {

// A flag at offset 11 of a punch message. A device sets this flag if it can't accept another
// session.
constexpr uint8_t kHasNoFreeSession = 2;

std::vector<sockaddr_in> ReadAddresses(const Message& punchRequest, size_t offset, int count) {
  std::vector<sockaddr_in> addresses;
  for (; count > 0; --count, offset += kAddressSize) {
    if (punchRequest.Address(offset).sin_port != 0)
      addresses.push_back(punchRequest.Address(offset));
  }
  return addresses;
}

}  // namespace

// Fields of a punch request (MSG_P2P_PUNCH_TO), by byte offset:
//    36  the peer's public address
//    52  four local addresses of the peer
//   132  eight more public addresses, only in the longest form of the message
std::vector<sockaddr_in> ReadLocalAddresses(const Message& punchRequest) {
  return ReadAddresses(punchRequest, 52, 4);
}

std::vector<sockaddr_in> ReadPublicAddresses(const Message& punchRequest) {
  constexpr size_t kLongFormSize = 308;
  constexpr size_t kMaxAddresses = 8;
  std::vector<sockaddr_in> addresses = ReadAddresses(punchRequest, 36, 1);
  if (punchRequest.size() < kLongFormSize) return addresses;
  for (const sockaddr_in& one : ReadAddresses(punchRequest, 132, 8)) {
    const auto isIt = [&](const sockaddr_in& other) { return IsSameAddress(one, other); };
    if (std::ranges::none_of(addresses, isIt) && addresses.size() < kMaxAddresses)
      addresses.push_back(one);
  }
  return addresses;
}

// A punch message has the uid at offset 16 and the session's random id at offset 36. Older peers
// get only the id's lowest 16 bits.
Message MakeHolePunchMessage(Link& link, Command command) {
  Message message(command, kToPeer, link.usesShortSessionId() ? 40 : 44);
  message.SetText(16, link.uid());
  if (link.usesShortSessionId()) {
    message.SetNumber32(36, link.id().ToShortId().first);
  } else {
    message.SetId(36, link.id());
  }
  if (!link.EnsureFreeSessionSlot()) message.SetByte(11, kHasNoFreeSession);
  return message;
}

void SendHolePunchMessage(Link& link, Command command, const Peer& to, uint16_t sequenceNumber) {
  if (command != MSG_KNOCK_RR && link.options().sendsProbes) {
    // The peer ignores this probe. It only makes this side's router accept packets from the peer.
    Message probe(MSG_PROBE, kToPeer, 40);
    probe.SetText(16, link.uid());
    probe.SetNumber32(36, link.id().first);
    for (int i = 0; i < 2; ++i) link.endpoint().Send(probe, to);
  }
  Message message = MakeHolePunchMessage(link, command);
  message.SetNumber16(6, sequenceNumber);
  if (command != MSG_KNOCK_RR) link.StartRoundTripMeasurement(RouteKind::kP2p);
  link.endpoint().Send(message, to);
}

void PunchHolesToListedAddresses(Link& link, const Message& punchRequest) {
  for (const sockaddr_in& publicAddress : ReadPublicAddresses(punchRequest)) {
    SendHolePunchMessage(link, MSG_KNOCK, {nullptr, publicAddress});
    if (!link.options().sendsProbes) break;  // use only the first address, which is the newest
  }
  if (!link.options().usesLan) return;
  const auto own = link.endpoint().LocalAddresses();
  for (const sockaddr_in& localAddress : ReadLocalAddresses(punchRequest)) {
    // Different local networks often use the same addresses. If the peer has the same local address
    // as this machine, a punch message would only come back to this machine.
    const auto isIt = [&](const sockaddr_in& other) { return IsSameAddress(localAddress, other); };
    if (std::ranges::none_of(own, isIt))
      SendHolePunchMessage(link, MSG_KNOCK, {nullptr, localAddress});
  }
}

void AnswerHolePunchOrOpenRoute(Link& link, const Message& message, const Peer& from) {
  constexpr uint8_t kFirstRefusingProtocol = 7;
  const bool isRefusal = link.role() == Role::kClient && message.Byte(11) & kHasNoFreeSession &&
                         message.Byte(2) >= kFirstRefusingProtocol;
  if (isRefusal && link.status() == kInvalidSession)
    return link.SetRefusalReason(UIDL_ER_DEVICE_FULL);
  switch (message.command()) {
    case MSG_KNOCK:
      return SendHolePunchMessage(link, MSG_KNOCK_R, from);
    case MSG_KNOCK_R:
      SendHolePunchMessage(link, MSG_KNOCK_RR, from, message.Number16(6));
      return link.OpenDirectRoute(message, from);
    default:
      return link.OpenDirectRoute(message, from);
  }
}

}  // namespace uidl
