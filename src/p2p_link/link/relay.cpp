#include "p2p_link/link/relay.h"

#include <optional>

#include "base/bytes.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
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

// The request:  0 the device's id, 32 bytes; 32 u32 one; 36 u32 one; 40 the relay, if it is known
std::optional<Offer> AskForRelay(PacketChannel& channel, const std::string& uid,
                                 const std::optional<sockaddr_in>& known) {
  std::string request = TextField(uid, 32);
  base::AppendLittle32(request, 1);
  base::AppendLittle32(request, 1);
  if (known) request += AddressField(*known);
  channel.Request(known ? Command::kKnownRelayRequest : Command::kRelayRequest, request);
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
  return code == 0 ? kOk : kRelayRefused;
}

}  // namespace

Route JoinRelay(PacketChannel& channel, const std::string& uid, const Introduction& introduction,
                const LinkOptions& options, ConnectReport& report) {
  auto start = Clock::now();
  const std::optional<Offer> offer = AskForRelay(channel, uid, options.relay);
  report.requestRelay = Since(start);
  if (!offer) return {.result = kFailed};
  if (offer->code != 0) return {.result = ToResult(offer->code)};

  LinkType type = LinkType::kServer;
  if (offer->relay) {
    start = Clock::now();
    report.relayServer = *offer->relay;
    const bool tcpOnly = options.allowedType() != LinkType::kRelayUdp;
    const uint16_t port = ntohs(offer->relay->sin_port);
    const bool isConnected =
        channel.Connect(introduction.relayKey, {offer->relay->sin_addr, port, port}, tcpOnly);
    report.connectRelay = Since(start);
    if (!isConnected) return {.result = kRelayUnreachable};
    type = tcpOnly ? LinkType::kRelayTcp : LinkType::kRelayUdp;
  }
  start = Clock::now();
  const int result = LogIn(channel);
  report.logIntoRelay = Since(start);
  linkLog(base::kLogResult, "uid:%s relay:%s login:%d", uid.c_str(), KindName(type), result);
  return {.result = result, .type = type};
}

}  // namespace p2p_link
