#include "p2p_link/link/relay.h"

#include <optional>

#include "base/bytes.h"
#include "base/settings.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using namespace std::chrono_literals;

constexpr auto kRequestLimit = 20s;
constexpr auto kLoginLimit = 10s;

// The server's answer:  0 u32 session; 4 the device's id, 32 bytes; 36 u32 kind; 40 the relay
constexpr size_t kKind = 36;
constexpr size_t kRelay = 40;
constexpr uint32_t kByRelay = 1;  // any other: the server itself relays

int ToResult(int code) {
  if (code == kServerSaysUnknown) return kUidUnknown;
  return code == kServerSaysOffline ? kDeviceOffline : kFailed;
}

struct Offer {
  int code = 0;
  std::optional<sockaddr_in> relay;
};

std::optional<Offer> AskForRelay(PacketChannel& channel, const std::string& uid) {
  std::string request = TextField(uid, 32);
  base::AppendLittle32(request, 1);
  base::AppendLittle32(request, 1);
  channel.Request(Command::kRelayRequest, request);
  std::optional<Offer> offer;
  channel.Await(kRequestLimit, [&](const Packet& packet, auto&) {
    if (packet.command != Command::kRelayReady || packet.isBare) return false;
    offer = Offer{.code = packet.code, .relay = {}};
    if (packet.payload.size() >= kRelay + kAddressSize &&
        base::ReadLittle32(&packet.payload[kKind]) == kByRelay) {
      offer->relay = ReadAddress(&packet.payload[kRelay]);
    }
    return true;
  });
  return offer;
}

int LogIn(PacketChannel& channel) {
  channel.Request(Command::kRelayLogin, {});
  int code = 0;
  const bool isAnswered = channel.Await(kLoginLimit, [&](const Packet& packet, auto&) {
    code = packet.code;
    return packet.command == Command::kRelayLoginAnswer && !packet.isBare;
  });
  if (!isAnswered) return kRelayLoginTimeout;
  return code == 0 ? kOk : kRelayLoginRefused;
}

}  // namespace

RelayedWay JoinRelay(PacketChannel& channel, const std::string& uid,
                     const Introduction& introduction) {
  const std::optional<Offer> offer = AskForRelay(channel, uid);
  if (!offer) return {.result = kFailed};
  if (offer->code != 0) return {.result = ToResult(offer->code)};

  LinkType type = LinkType::kServer;
  if (offer->relay) {
    const bool tcpOnly = base::settings().linkType != static_cast<int>(LinkType::kRelayUdp);
    const uint16_t port = ntohs(offer->relay->sin_port);
    if (!channel.Connect(introduction.relayKey, {offer->relay->sin_addr, port, port}, tcpOnly)) {
      return {.result = kRelayUnreachable, .relay = *offer->relay};
    }
    type = tcpOnly ? LinkType::kRelayTcp : LinkType::kRelayUdp;
  }
  const int result = LogIn(channel);
  linkLog(base::kLogResult, "uid:%s relay:%s login:%d", uid.c_str(), KindName(type), result);
  return {.result = result, .type = type, .relay = offer->relay.value_or(sockaddr_in{})};
}

}  // namespace p2p_link
