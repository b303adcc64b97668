#include "p2p_link/link/relay.h"

#include <optional>

#include "base/bytes.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr auto kRequestLimit = 20s;

// The P2P server's answer to a relay request contains a u32 session id, the device id (32 bytes), a
// u32 kind of relay, and the address field of the relay.
constexpr size_t kKind = 36;
constexpr size_t kRelay = 40;
constexpr uint32_t kByRelay = 1;  // for other kinds, the P2P server itself relays

int Count(base::milliseconds time) {
  return static_cast<int>(time.count());
}

int ToResult(int code) {
  if (code == kServerSaysUnknown) return kUidUnknown;
  return code == kServerSaysOffline ? kDeviceOffline : kFailed;
}

struct Offer {
  int code = 0;
  std::optional<sockaddr_in> relay;
};

// Asks the P2P server for a relay. The request contains the device id (32 bytes), two u32 ones, and
// the address field of the relay if the application has chosen one.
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

int LogIn(PacketChannel& channel, base::milliseconds limit) {
  channel.Request(Command::kRelayLogin, {});
  int code = 0;
  const bool isAnswered = channel.Await(limit, [&](const Packet& packet, auto&) {
    code = packet.code;
    return packet.command == Command::kRelayLoginAnswer && !packet.isBare;
  });
  if (!isAnswered) return kRelayLoginTimeout;
  return code == 0 ? kOk : kRelayRefused;
}

}  // namespace

Route JoinRelay(PacketChannel& channel, const Destination& destination,
                const Introduction& introduction, const LinkOptions& options,
                ConnectReport& report) {
  const std::string& uid = destination.uid;
  const uint32_t session = introduction.session;
  auto start = Clock::now();
  const std::optional<Offer> offer = AskForRelay(channel, uid, options.relay);
  report.requestRelay = Since(start);
  if (!offer) {
    linkLog(base::kLogError, "sid:%d timeout:%d time:%d", session,
            static_cast<int>(kRequestLimit.count()), Count(report.requestRelay));
    return {.result = kFailed};
  }
  if (offer->code != 0) {
    linkLog(base::kLogError, "sid:%d device ecode:%d", session, offer->code);
    return {.result = ToResult(offer->code)};
  }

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
  const int result = LogIn(channel, destination.relayLoginLimit);
  report.logIntoRelay = Since(start);
  linkLog(base::kLogResult, "sid:%d %s uid:%s time:%d relay:%s login:%d", session,
          result == kOk ? "ok" : "failed", uid.c_str(), Count(report.logIntoRelay), KindName(type),
          result);
  if (result != kOk) return {.result = result};
  return {.result = kOk, .type = type};
}

}  // namespace p2p_link
