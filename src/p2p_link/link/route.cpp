#include "p2p_link/link/route.h"

#include <algorithm>

#include "base/settings.h"
#include "p2p_link/link/gateway.h"
#include "p2p_link/link/lan_search.h"
#include "p2p_link/link/punch.h"
#include "p2p_link/link/relay.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;

base::milliseconds Since(Clock::time_point start) {
  return std::chrono::duration_cast<base::milliseconds>(Clock::now() - start);
}

LinkType AllowedType() {
  return static_cast<LinkType>(base::settings().linkType);
}

bool Allows(std::initializer_list<LinkType> types) {
  return AllowedType() == LinkType::kNone || std::ranges::count(types, AllowedType()) != 0;
}

Route ConnectDirectly(PacketChannel& channel, const PeerAddress& device) {
  const auto session = static_cast<uint32_t>(std::max(1, base::RandomNumber()));
  const bool tcpOnly = AllowedType() != LinkType::kUdp;
  channel.SetSession(session);
  if (!channel.Connect(session, device, tcpOnly)) return {.result = kDeviceUnreachable};
  return {.result = kOk, .type = tcpOnly ? LinkType::kTcp : LinkType::kUdp};
}

Route ConnectPunched(PacketChannel& channel, const std::string& uid,
                     const Introduction& introduction, sockaddr_in& address) {
  const PunchedWay way = Punch(channel, uid, introduction);
  address = way.device;
  if (way.result != kOk) return {.result = way.result};
  const PeerAddress device{.ip = way.device.sin_addr, .udpPort = ntohs(way.device.sin_port)};
  if (!channel.Connect(introduction.deviceKey, device, false)) {
    return {.result = kDeviceUnreachable};
  }
  return {.result = kOk, .type = LinkType::kHole};
}

Route ConnectByServer(PacketChannel& channel, const std::string& uid, ConnectReport& report) {
  const auto start = Clock::now();
  const Introduction introduction = AskGateway(uid, channel.deadline(), channel.stop());
  report.gatewayTime = Since(start);
  if (introduction.result != kOk) return {.result = introduction.result};
  report.server = introduction.server.udp();
  channel.SetSession(introduction.session);
  if (!channel.Connect(introduction.serverKey, introduction.server, introduction.tcpOnly)) {
    return {.result = kServerUnreachable};
  }
  Route route{.result = report.direct.result};
  if (Allows({LinkType::kHole}) && !(introduction.tcpOnly && AllowedType() == LinkType::kNone)) {
    const auto holeStart = Clock::now();
    route = ConnectPunched(channel, uid, introduction, report.device);
    report.hole = {route.result, Since(holeStart)};
  }
  if (route.result != kOk && Allows({LinkType::kRelayUdp, LinkType::kRelayTcp})) {
    const auto relayStart = Clock::now();
    const RelayedWay way = JoinRelay(channel, uid, introduction);
    route = {.result = way.result, .type = way.type};
    report.relayServer = way.relay;
    report.relay = {way.result, Since(relayStart)};
  }
  return route;
}

Route ConnectOnLan(PacketChannel& channel, const std::string& uid) {
  const LanAnswer answer = FindOnLan(uid, channel.stop());
  if (answer.kind == LanAnswer::kOtherDevice) return {.result = kOtherDevice};
  if (answer.kind == LanAnswer::kNone) return {.result = kNotOnLan};
  return ConnectDirectly(channel, answer.address);
}

}  // namespace

Route FindRoute(PacketChannel& channel, const Destination& destination, ConnectReport& report) {
  const bool allowsDirect = Allows({LinkType::kUdp, LinkType::kTcp});
  Route route;
  if (!destination.host.empty() && destination.port != 0) {
    if (!allowsDirect) return route;
    if (const auto address = base::ResolveIpv4(destination.host, 0)) {
      const auto start = Clock::now();
      route = ConnectDirectly(channel, {address->sin_addr, destination.port, destination.port});
      report.direct = {route.result, Since(start)};
    }
  }
  if (route.result == kOk || destination.uid.empty()) return route;

  report.direct = {};
  if (allowsDirect) {
    const auto start = Clock::now();
    route = ConnectOnLan(channel, destination.uid);
    report.direct = {route.result, Since(start)};
    if (route.result == kOk || route.result == kOtherDevice) return route;
  }
  if (channel.stop()) return route;
  return ConnectByServer(channel, destination.uid, report);
}

}  // namespace p2p_link
