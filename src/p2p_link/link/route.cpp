#include "p2p_link/link/route.h"

#include <algorithm>

#include "p2p_link/link/gateway.h"
#include "p2p_link/link/punch.h"
#include "p2p_link/link/relay.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;

// Tries the individual routes to a device, and records their results and times in the report.
class RouteFinder {
 public:
  RouteFinder(PacketChannel& channel, const LinkOptions& options, ConnectReport& report)
      : channel_(channel),
        options_(options),
        allowed_(options.allowedLinkType()),
        report_(report) {}

  bool AllowsAnyOf(std::initializer_list<LinkType> types) const {
    return allowed_ == LinkType::kNone || std::ranges::count(types, allowed_) != 0;
  }

  RouteResult ConnectDirectly(const PeerAddress& device);
  RouteResult ConnectOnLan(const std::string& uid, LanSearch& lanSearch);
  RouteResult ConnectThroughServer(const Destination& destination);

 private:
  RouteResult ConnectThroughHole(const std::string& uid, const GatewayResponse& gatewayResponse);

  PacketChannel& channel_;
  const LinkOptions& options_;
  const LinkType allowed_;
  ConnectReport& report_;
};

RouteResult RouteFinder::ConnectDirectly(const PeerAddress& device) {
  const auto start = Clock::now();
  const auto session = static_cast<uint32_t>(std::max(1, base::RandomNumber()));
  const bool tcpOnly = allowed_ != LinkType::kUdp;
  channel_.SetSessionId(session);
  const bool isConnected = channel_.Connect(session, device, tcpOnly);
  report_.connectDevice = TimeSince(start);
  if (!isConnected) return {.result = kDeviceUnreachable};
  return {.result = kOk, .type = tcpOnly ? LinkType::kTcp : LinkType::kUdp};
}

RouteResult RouteFinder::ConnectOnLan(const std::string& uid, LanSearch& lanSearch) {
  const auto start = Clock::now();
  const LanSearchResult answer = lanSearch.FindDevice(uid, channel_.stopFlag());
  report_.lanSearch = TimeSince(start);
  if (answer.kind == LanSearchResult::kSoupDevice) return {.result = kSoupDevice};
  if (answer.kind == LanSearchResult::kNotFound) return {.result = kNotOnLan};
  return ConnectDirectly(answer.address);
}

RouteResult RouteFinder::ConnectThroughHole(const std::string& uid,
                                            const GatewayResponse& gatewayResponse) {
  const PunchResult punchResult = PunchHole(channel_, uid, gatewayResponse);
  report_.secondDeviceAddress = punchResult.secondDeviceAddress;
  if (punchResult.result != kOk) return {.result = punchResult.result};
  const PeerAddress device{.ip = punchResult.deviceAddress.sin_addr,
                           .udpPort = ntohs(punchResult.deviceAddress.sin_port)};
  if (!channel_.Connect(gatewayResponse.deviceKey, device, false)) {
    return {.result = kDeviceUnreachable};
  }
  return {.result = kOk, .type = LinkType::kHole};
}

RouteResult RouteFinder::ConnectThroughServer(const Destination& destination) {
  const std::string& uid = destination.uid;
  auto start = Clock::now();
  const GatewayResponse gatewayResponse = QueryGateway(uid, options_, channel_.stopFlag());
  report_.queryGateway = TimeSince(start);
  if (gatewayResponse.result != kOk) return {.result = gatewayResponse.result};

  start = Clock::now();
  const bool tcpOnly = options_.forceTcp || gatewayResponse.tcpOnly;
  report_.p2pServer = gatewayResponse.server.udpAddress();
  channel_.SetSessionId(gatewayResponse.session);
  const bool isConnected =
      channel_.Connect(gatewayResponse.serverKey, gatewayResponse.server, tcpOnly);
  report_.connectServer = TimeSince(start);
  if (!isConnected) {
    linkLog(base::kLogError, "sid:%d connect p2p failed:%d key:%u", gatewayResponse.session,
            kServerUnreachable, gatewayResponse.serverKey);
    return {.result = kServerUnreachable};
  }

  RouteResult route{.result = report_.direct.result};
  if (AllowsAnyOf({LinkType::kHole}) && !(tcpOnly && allowed_ == LinkType::kNone)) {
    start = Clock::now();
    route = ConnectThroughHole(uid, gatewayResponse);
    report_.holePunching = {route.result, TimeSince(start)};
  }
  if (route.result != kOk && AllowsAnyOf({LinkType::kRelayUdp, LinkType::kRelayTcp})) {
    start = Clock::now();
    route = ConnectThroughRelay(channel_, destination, gatewayResponse, options_, report_);
    report_.relay = {route.result, TimeSince(start)};
  }
  return route;
}

}  // namespace

base::milliseconds TimeSince(Clock::time_point start) {
  return std::chrono::duration_cast<base::milliseconds>(Clock::now() - start);
}

RouteResult ConnectByBestRoute(PacketChannel& channel, const Destination& destination,
                               const LinkOptions& options, LanSearch& lanSearch,
                               ConnectReport& report) {
  RouteFinder finder(channel, options, report);
  const bool allowsDirect = finder.AllowsAnyOf({LinkType::kUdp, LinkType::kTcp});
  RouteResult route;
  if (!destination.host.empty() && destination.port != 0) {
    if (!allowsDirect) {
      linkLog(base::kLogError, "force linktype error,type:%d",
              static_cast<int>(options.allowedLinkType()));
      return route;
    }
    if (const auto address = base::ResolveIpv4(destination.host, 0, &channel.stopFlag())) {
      const auto start = Clock::now();
      route = finder.ConnectDirectly({address->sin_addr, destination.port, destination.port});
      report.direct = {route.result, TimeSince(start)};
    } else {
      linkLog(base::kLogError, "getaddrinfo:no address of %s", destination.host.c_str());
    }
  }
  if (route.result == kOk || destination.uid.empty()) return route;

  report.direct = {};
  if (allowsDirect) {
    const auto start = Clock::now();
    route = finder.ConnectOnLan(destination.uid, lanSearch);
    report.direct = {route.result, TimeSince(start)};
    if (route.result == kOk || route.result == kSoupDevice) return route;
  }
  if (channel.stopFlag()) return route;
  return finder.ConnectThroughServer(destination);
}

}  // namespace p2p_link
