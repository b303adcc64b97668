#include "discovery/cloud_server.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <vector>

#include "base/http_response.h"
#include "base/log.h"
#include "base/settings.h"
#include "base/udp.h"
#include "discovery/cloud_message.h"

namespace discovery {
namespace {

using base::Clock;
using base::deviceLog;
using base::kLogDetail;
using base::milliseconds;

enum Command {
  kServerQuery = 20003,
  kDeviceFound = 21003,
  kDeviceUnknown = 21100,
  kGatewayQuery = 80001,
  kGatewayAnswer = 81001,
  kGatewayReport = 80002,
};

bool HasSameIp(const sockaddr_in& a, const sockaddr_in& b) {
  return a.sin_addr.s_addr == b.sin_addr.s_addr;
}

Address LogResult(const char* operation, const std::string& id, const Address& address) {
  if (address) {
    deviceLog(kLogDetail, "RAI task: [%s]%s Over: <%s:%hu>", id.c_str(), operation,
              base::FormatIpAddress(*address).c_str(), ntohs(address->sin_port));
  } else {
    deviceLog(kLogDetail, "RAI task: [%s]%s Over: failed", id.c_str(), operation);
  }
  return address;
}

Address QueryGateway(base::UdpSocket& socket, const sockaddr_in& gateway, const std::string& id,
                     const Stop& stop) {
  const std::string question = MakeCloudMessage(kGatewayQuery, std::to_string(base::WallClockMs()),
                                                MakeXmlElement("id", id));
  for (const int wait : {500, 1000, 1500}) {
    socket.Send(question, gateway);
    const auto deadline = Clock::now() + milliseconds(wait);
    while (const auto datagram = socket.Receive(deadline, &stop)) {
      if (!HasSameIp(datagram->from, gateway)) continue;
      const CloudAnswer answer(datagram->data);
      if (answer.ParseCmd() != kGatewayAnswer) {
        deviceLog(kLogDetail, "RAI task: [%s]RetrieveGW server error:%s", id.c_str(),
                  datagram->data.c_str());
        return std::nullopt;
      }
      const std::string server = answer.GetElementText("ip");
      if (!server.empty()) return base::ParseIpv4(server, base::settings().cloudServerPort);
      deviceLog(kLogDetail, "RAI task: [%s]RetrieveGW Need download %s", id.c_str(),
                answer.GetElementText("errinfo").c_str());
      return std::nullopt;
    }
  }
  return std::nullopt;
}

Address QueryServers(base::UdpSocket& socket, std::vector<sockaddr_in> servers,
                     const std::string& id, const Stop& stop) {
  constexpr milliseconds kRepeatInterval{300};
  constexpr std::chrono::seconds kLimit{5};
  const std::string question =
      MakeCloudMessage(kServerQuery, std::to_string(base::WallClockMs()), MakeXmlElement("id", id));
  const auto limit = Clock::now() + kLimit;
  const size_t all = servers.size();
  size_t refusals = 0;
  Address newest;
  long newestTime = 0;
  while (!servers.empty() && Clock::now() < limit && !stop) {
    for (const sockaddr_in& server : servers) socket.Send(question, server);
    const auto repeatTime = Clock::now() + kRepeatInterval;
    while (!servers.empty()) {
      const auto datagram = socket.Receive(repeatTime, &stop);
      if (!datagram) break;
      const auto sender = std::ranges::find_if(
          servers, [&](const sockaddr_in& server) { return HasSameIp(server, datagram->from); });
      if (sender == servers.end()) continue;
      const CloudAnswer answer(datagram->data);
      if (answer.ParseCmd() == 0) continue;
      const long time = atol(answer.GetElementText("time").c_str());
      if (answer.ParseCmd() == kDeviceFound && time > newestTime) {
        newestTime = time;
        newest = *sender;
      }
      if (answer.ParseCmd() == kDeviceUnknown) ++refusals;
      servers.erase(sender);
    }
  }
  if (refusals > 0 && refusals == all) {
    deviceLog(kLogDetail, "RAI task: [%s]RetrieveYoraFromAllYoras Over: failed invalid id",
              id.c_str());
    return std::nullopt;
  }
  return LogResult("RetrieveYoraFromAllYoras", id, newest);
}

}  // namespace

Address CloudServerFinder::FindServerOfDevice(const std::string& deviceId, const Stop& stop) {
  const base::Settings& settings = base::settings();
  base::UdpSocket socket;
  if (!socket) return std::nullopt;
  Address gateway;
  if (!settings.gatewayHost.empty()) {
    gateway = ReplacePort(hostAddresses_.Get(settings.gatewayHost, stop), settings.gatewayPort);
  }
  if (gateway) {
    const Address server = QueryGateway(socket, *gateway, deviceId, stop);
    if (LogResult("RetrieveYoraFromGw", deviceId, server)) return server;
  }

  const std::string& host = settings.serverListHost;
  const ServerList servers = host.empty() ? std::nullopt : serverLists_.Get(host, stop);
  const Address server = servers ? QueryServers(socket, *servers, deviceId, stop) : std::nullopt;
  if (server && gateway) {
    // Report the server to the gateway, so that the next client doesn't have to query all servers.
    socket.Send(MakeCloudMessage(kGatewayReport, std::to_string(base::WallClockMs() / 1000),
                                 MakeXmlElement("id", deviceId) +
                                     MakeXmlElement("ip", base::FormatIpAddress(*server))),
                *gateway);
  }
  return server;
}

// Downloads the list of cloud servers, which has one IP address per line. Ignores lines that aren't
// an IP address, because the host may respond with an error page.
CloudServerFinder::ServerList CloudServerFinder::FetchServerList(const std::string& host,
                                                                 const Stop& stop) {
  const base::Settings& settings = base::settings();
  constexpr std::chrono::seconds kLimit{5};
  const base::Socket tcp = base::ConnectTcp(host, settings.serverListPort, kLimit, &stop);
  constexpr std::string_view kRequest = "GET /iplist_c.txt HTTP 1.1\r\n\r\n\r\n";
  if (!tcp || !base::SendAll(tcp.fd(), kRequest.data(), kRequest.size(), kLimit)) {
    deviceLog(kLogDetail, "RAI fetchYoraSvrList: Connect failed!");
    return std::nullopt;
  }
  constexpr size_t kMaxListSize = 64 * 1024;
  const std::string text =
      base::ReceiveHttpResponse(tcp.fd(), kMaxListSize, Clock::now() + kLimit, &stop);
  const auto answer = base::ParseHttpHeaders(text);
  if (!answer) return std::nullopt;

  std::vector<sockaddr_in> servers;
  size_t begin = answer->bodyStart;
  for (size_t end; (end = text.find('\n', begin)) != text.npos; begin = end + 1) {
    std::string line = text.substr(begin, end - begin);
    if (!line.empty() && line.back() == '\r') line.pop_back();
    if (const auto server = base::ParseIpv4(line, settings.cloudServerPort)) {
      deviceLog(kLogDetail, "FetchedYoraSvrList -> %s", line.c_str());
      servers.push_back(*server);
    }
  }
  if (servers.empty()) return std::nullopt;
  return servers;
}

Address FindPublicDeviceAddress(const std::string& deviceId, const sockaddr_in& cloudServer,
                                const Stop& stop) {
  base::UdpSocket socket;
  sockaddr_in server = cloudServer;
  server.sin_port = htons(base::settings().bubbleAddressPort);
  for (const int wait : {500, 1000, 1500, 2000, 2500}) {
    if (!socket || !socket.Send("zhuanfa10001&&&" + deviceId + "---12+++***1###", server)) break;
    const auto deadline = Clock::now() + milliseconds(wait);
    while (const auto answer = socket.Receive(deadline, &stop)) {
      if (!HasSameIp(answer->from, server) || answer->data.find("myserver") == std::string::npos) {
        continue;
      }
      // The answer has the form "...ip<address>#...upnp<port>...".
      const char* ip = strstr(answer->data.c_str(), "ip");
      const char* upnp = strstr(answer->data.c_str(), "upnp");
      char address[32];
      uint16_t port = 0;
      if (!ip || !upnp || sscanf(ip, "ip%31[^#]", address) != 1 ||
          sscanf(upnp, "upnp%hu", &port) != 1 || port == 0) {
        return std::nullopt;
      }
      return LogResult("RetrieveBubbleFromYora", deviceId, base::ParseIpv4(address, port));
    }
    if (stop) break;
  }
  return LogResult("RetrieveBubbleFromYora", deviceId, std::nullopt);
}

}  // namespace discovery
