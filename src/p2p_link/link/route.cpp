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
class Search {
 public:
  Search(PacketChannel& channel, const LinkOptions& options, ConnectReport& report)
      : channel_(channel), options_(options), allowed_(options.allowedType()), report_(report) {}

  bool Allows(std::initializer_list<LinkType> types) const {
    return allowed_ == LinkType::kNone || std::ranges::count(types, allowed_) != 0;
  }

  Route ConnectDirectly(const PeerAddress& device);
  Route ConnectOnLan(const std::string& uid, LanSearch& lanSearch);
  Route ConnectByServer(const Destination& destination);

 private:
  Route ConnectPunched(const std::string& uid, const Introduction& introduction);

  PacketChannel& channel_;
  const LinkOptions& options_;
  const LinkType allowed_;
  ConnectReport& report_;
};

Route Search::ConnectDirectly(const PeerAddress& device) {
  const auto start = Clock::now();
  const auto session = static_cast<uint32_t>(std::max(1, base::RandomNumber()));
  const bool tcpOnly = allowed_ != LinkType::kUdp;
  channel_.SetSession(session);
  const bool isConnected = channel_.Connect(session, device, tcpOnly);
  report_.connectDevice = Since(start);
  if (!isConnected) return {.result = kDeviceUnreachable};
  return {.result = kOk, .type = tcpOnly ? LinkType::kTcp : LinkType::kUdp};
}

Route Search::ConnectOnLan(const std::string& uid, LanSearch& lanSearch) {
  const auto start = Clock::now();
  const LanAnswer answer = lanSearch.Find(uid, channel_.stop());
  report_.search = Since(start);
  if (answer.kind == LanAnswer::kOtherDevice) return {.result = kOtherDevice};
  if (answer.kind == LanAnswer::kNone) return {.result = kNotOnLan};
  return ConnectDirectly(answer.address);
}

Route Search::ConnectPunched(const std::string& uid, const Introduction& introduction) {
  const PunchedWay way = Punch(channel_, uid, introduction);
  report_.otherDevice = way.otherDevice;
  if (way.result != kOk) return {.result = way.result};
  const PeerAddress device{.ip = way.device.sin_addr, .udpPort = ntohs(way.device.sin_port)};
  if (!channel_.Connect(introduction.deviceKey, device, false)) {
    return {.result = kDeviceUnreachable};
  }
  return {.result = kOk, .type = LinkType::kHole};
}

Route Search::ConnectByServer(const Destination& destination) {
  const std::string& uid = destination.uid;
  auto start = Clock::now();
  const Introduction introduction = AskGateway(uid, options_, channel_.stop());
  report_.askGateway = Since(start);
  if (introduction.result != kOk) return {.result = introduction.result};

  start = Clock::now();
  const bool tcpOnly = options_.forceTcp || introduction.tcpOnly;
  report_.server = introduction.server.udp();
  channel_.SetSession(introduction.session);
  const bool isConnected = channel_.Connect(introduction.serverKey, introduction.server, tcpOnly);
  report_.connectServer = Since(start);
  if (!isConnected) {
    linkLog(base::kLogError, "sid:%d connect p2p failed:%d key:%u", introduction.session,
            kServerUnreachable, introduction.serverKey);
    return {.result = kServerUnreachable};
  }

  Route route{.result = report_.direct.result};
  if (Allows({LinkType::kHole}) && !(tcpOnly && allowed_ == LinkType::kNone)) {
    start = Clock::now();
    route = ConnectPunched(uid, introduction);
    report_.hole = {route.result, Since(start)};
  }
  if (route.result != kOk && Allows({LinkType::kRelayUdp, LinkType::kRelayTcp})) {
    start = Clock::now();
    route = JoinRelay(channel_, destination, introduction, options_, report_);
    report_.relay = {route.result, Since(start)};
  }
  return route;
}

}  // namespace

base::milliseconds Since(Clock::time_point start) {
  return std::chrono::duration_cast<base::milliseconds>(Clock::now() - start);
}

Route FindRoute(PacketChannel& channel, const Destination& destination, const LinkOptions& options,
                LanSearch& lanSearch, ConnectReport& report) {
  Search search(channel, options, report);
  const bool allowsDirect = search.Allows({LinkType::kUdp, LinkType::kTcp});
  Route route;
  if (!destination.host.empty() && destination.port != 0) {
    if (!allowsDirect) {
      linkLog(base::kLogError, "force linktype error,type:%d",
              static_cast<int>(options.allowedType()));
      return route;
    }
    if (const auto address = base::ResolveIpv4(destination.host, 0, &channel.stop())) {
      const auto start = Clock::now();
      route = search.ConnectDirectly({address->sin_addr, destination.port, destination.port});
      report.direct = {route.result, Since(start)};
    } else {
      linkLog(base::kLogError, "getaddrinfo:no address of %s", destination.host.c_str());
    }
  }
  if (route.result == kOk || destination.uid.empty()) return route;

  report.direct = {};
  if (allowsDirect) {
    const auto start = Clock::now();
    route = search.ConnectOnLan(destination.uid, lanSearch);
    report.direct = {route.result, Since(start)};
    if (route.result == kOk || route.result == kOtherDevice) return route;
  }
  if (channel.stop()) return route;
  return search.ConnectByServer(destination);
}

}  // namespace p2p_link
