#include "p2p_link/link/relay.h"

#include <optional>

#include "base/bytes.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr auto kRequestTimeout = 20s;

// The P2P server's answer to a relay request contains a u32 session id, the device id (32 bytes), a
// u32 kind of relay, and the address field of the relay. The address is used only if the kind is
// kSeparateRelay. With any other kind, the P2P server itself is the relay.
constexpr size_t kKindOffset = 36;
constexpr size_t kRelayOffset = 40;
constexpr uint32_t kSeparateRelay = 1;

int ToMilliseconds(base::milliseconds time) {
  return static_cast<int>(time.count());
}

int ResultOfServerCode(int code) {
  if (code == kServerReportsUnknownUid) return kUidUnknown;
  return code == kServerReportsOffline ? kDeviceOffline : kFailed;
}

struct RelayOffer {
  int code = 0;
  std::optional<sockaddr_in> relay;
};

// Requests a relay from the P2P server. The request contains the device id (32 bytes), the u32
// number 1 twice, and the address field of the relay if the application has chosen one.
std::optional<RelayOffer> RequestRelay(PacketChannel& channel, const std::string& uid,
                                       const std::optional<sockaddr_in>& chosenRelay) {
  std::string request = PadTextWithZeros(uid, 32);
  base::AppendLittleEndian32(request, 1);
  base::AppendLittleEndian32(request, 1);
  if (chosenRelay) request += EncodeAddress(*chosenRelay);
  channel.SendRequestToServer(chosenRelay ? Command::kChosenRelayRequest : Command::kRelayRequest,
                              request);
  std::optional<RelayOffer> offer;
  channel.WaitForAnswer(kRequestTimeout, [&](const Packet& packet, auto&) {
    if (packet.command != Command::kRelayReady || packet.isConnectionless) return false;
    offer = RelayOffer{.code = packet.code, .relay = {}};
    if (packet.payload.size() >= kRelayOffset + kAddressSize &&
        base::ReadLittleEndian32(&packet.payload[kKindOffset]) == kSeparateRelay) {
      offer->relay = DecodeAddress(&packet.payload[kRelayOffset]);
    }
    return true;
  });
  return offer;
}

int LogInToRelay(PacketChannel& channel, base::milliseconds timeout) {
  channel.SendRequestToServer(Command::kRelayLogin, {});
  int code = 0;
  const bool isAnswered = channel.WaitForAnswer(timeout, [&](const Packet& packet, auto&) {
    code = packet.code;
    return packet.command == Command::kRelayLoginAnswer && !packet.isConnectionless;
  });
  if (!isAnswered) return kRelayLoginTimeout;
  return code == 0 ? kOk : kRelayRefused;
}

}  // namespace

RouteResult ConnectThroughRelay(PacketChannel& channel, const Destination& destination,
                                const GatewayResponse& gatewayResponse, const LinkOptions& options,
                                ConnectReport& report) {
  const std::string& uid = destination.uid;
  const uint32_t session = gatewayResponse.session;
  auto start = Clock::now();
  const std::optional<RelayOffer> offer = RequestRelay(channel, uid, options.relay);
  report.requestRelay = TimeSince(start);
  if (!offer) {
    linkLog(base::kLogError, "sid:%d timeout:%d time:%d", session,
            static_cast<int>(kRequestTimeout.count()), ToMilliseconds(report.requestRelay));
    return {.result = kFailed};
  }
  if (offer->code != 0) {
    linkLog(base::kLogError, "sid:%d device ecode:%d", session, offer->code);
    return {.result = ResultOfServerCode(offer->code)};
  }

  LinkType type = LinkType::kServer;
  if (offer->relay) {
    start = Clock::now();
    report.relayServer = *offer->relay;
    const bool tcpOnly = options.allowedLinkType() != LinkType::kRelayUdp;
    const uint16_t port = ntohs(offer->relay->sin_port);
    const bool isConnected =
        channel.Connect(gatewayResponse.relayKey, {offer->relay->sin_addr, port, port}, tcpOnly);
    report.connectRelay = TimeSince(start);
    if (!isConnected) return {.result = kRelayUnreachable};
    type = tcpOnly ? LinkType::kRelayTcp : LinkType::kRelayUdp;
  }
  start = Clock::now();
  const int result = LogInToRelay(channel, destination.relayLoginTimeout);
  report.logIntoRelay = TimeSince(start);
  linkLog(base::kLogResult, "sid:%d %s uid:%s time:%d relay:%s login:%d", session,
          result == kOk ? "ok" : "failed", uid.c_str(), ToMilliseconds(report.logIntoRelay),
          LinkTypeName(type), result);
  if (result != kOk) return {.result = result};
  return {.result = kOk, .type = type};
}

}  // namespace p2p_link
