#include "p2p_link/link/route.h"

#include <algorithm>

#include "base/settings.h"
#include "p2p_link/link/gateway.h"
#include "p2p_link/link/lan_search.h"
#include "p2p_link/link/log.h"
#include "p2p_link/link/punch.h"
#include "p2p_link/link/relay.h"

namespace p2p_link {
namespace {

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
                     const Introduction& introduction) {
  const PunchedWay way = Punch(channel, uid, introduction);
  if (way.result != kOk) return {.result = way.result};
  const PeerAddress device{.ip = way.device.sin_addr, .udpPort = ntohs(way.device.sin_port)};
  if (!channel.Connect(introduction.deviceKey, device, false)) {
    return {.result = kDeviceUnreachable};
  }
  return {.result = kOk, .type = LinkType::kHole};
}

Route ConnectByServer(PacketChannel& channel, const std::string& uid, base::milliseconds limit,
                      int result) {
  const Introduction introduction = AskGateway(uid, channel.stop());
  if (introduction.result != kOk) return {.result = introduction.result};
  channel.SetSession(introduction.session);
  if (!channel.Connect(introduction.serverKey, introduction.server, introduction.tcpOnly)) {
    return {.result = kServerUnreachable};
  }
  Route route{.result = result};
  if (Allows({LinkType::kHole}) && !(introduction.tcpOnly && AllowedType() == LinkType::kNone)) {
    route = ConnectPunched(channel, uid, introduction);
  }
  if (route.result != kOk && Allows({LinkType::kRelayUdp, LinkType::kRelayTcp})) {
    const RelayedWay way = JoinRelay(channel, uid, introduction, limit);
    route = {.result = way.result, .type = way.type};
  }
  return route;
}

}  // namespace

Route FindRoute(PacketChannel& channel, const Destination& destination, base::milliseconds limit) {
  const bool allowsDirect = Allows({LinkType::kUdp, LinkType::kTcp});
  Route route;
  if (!destination.host.empty() && destination.port != 0) {
    if (!allowsDirect) return route;
    if (const auto address = base::ResolveIpv4(destination.host, 0)) {
      route = ConnectDirectly(channel, {address->sin_addr, destination.port, destination.port});
    }
  }
  if (route.result == kOk || destination.uid.empty()) return route;

  route = {};
  if (allowsDirect) {
    const LanAnswer answer = FindOnLan(destination.uid, channel.stop());
    if (answer.kind == LanAnswer::kOtherDevice) return {.result = kOtherDevice};
    route = answer.kind == LanAnswer::kDevice ? ConnectDirectly(channel, answer.address)
                                              : Route{.result = kNotOnLan};
  }
  if (route.result == kOk || channel.stop()) return route;
  return ConnectByServer(channel, destination.uid, limit, route.result);
}

}  // namespace p2p_link
