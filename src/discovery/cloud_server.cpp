#include "discovery/cloud_server.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <vector>

#include "base/http_answer.h"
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
  kFindAtServer = 20003,
  kFoundAtServer = 21003,
  kUnknownAtServer = 21100,
  kFindAtGateway = 80001,
  kFoundAtGateway = 81001,
  kReportToGateway = 80002,
};

bool SameHost(const sockaddr_in& a, const sockaddr_in& b) {
  return a.sin_addr.s_addr == b.sin_addr.s_addr;
}

Address Tell(const char* what, const std::string& id, const Address& address) {
  if (address) {
    deviceLog(kLogDetail, "RAI task: [%s]%s Over: <%s:%hu>", id.c_str(), what,
              base::AddressText(*address).c_str(), ntohs(address->sin_port));
  } else {
    deviceLog(kLogDetail, "RAI task: [%s]%s Over: failed", id.c_str(), what);
  }
  return address;
}

Address AskGateway(base::UdpSocket& socket, const sockaddr_in& gateway, const std::string& id,
                   const Stop& stop) {
  const std::string question =
      CloudMessage(kFindAtGateway, std::to_string(base::WallClockMs()), Element("id", id));
  for (const int wait : {500, 1000, 1500}) {
    socket.Send(question, gateway);
    const auto deadline = Clock::now() + milliseconds(wait);
    while (const auto datagram = socket.Receive(deadline, &stop)) {
      if (!SameHost(datagram->from, gateway)) continue;
      const CloudAnswer answer(datagram->data);
      if (answer.ParseCmd() != kFoundAtGateway) {
        deviceLog(kLogDetail, "RAI task: [%s]RetrieveGW server error:%s", id.c_str(),
                  datagram->data.c_str());
        return std::nullopt;
      }
      const std::string server = answer.Text("ip");
      if (!server.empty()) return base::ParseIpv4(server, base::settings().cloudServerPort);
      deviceLog(kLogDetail, "RAI task: [%s]RetrieveGW Need download %s", id.c_str(),
                answer.Text("errinfo").c_str());
      return std::nullopt;
    }
  }
  return std::nullopt;
}

Address AskServers(base::UdpSocket& socket, std::vector<sockaddr_in> servers, const std::string& id,
                   const Stop& stop) {
  constexpr milliseconds kRepeat{300};
  constexpr std::chrono::seconds kLimit{5};
  const std::string question =
      CloudMessage(kFindAtServer, std::to_string(base::WallClockMs()), Element("id", id));
  const auto limit = Clock::now() + kLimit;
  const size_t all = servers.size();
  size_t refusals = 0;
  Address newest;
  long newestTime = 0;
  while (!servers.empty() && Clock::now() < limit && !stop) {
    for (const sockaddr_in& server : servers) socket.Send(question, server);
    const auto repeat = Clock::now() + kRepeat;
    while (!servers.empty()) {
      const auto datagram = socket.Receive(repeat, &stop);
      if (!datagram) break;
      const auto sender = std::ranges::find_if(
          servers, [&](const sockaddr_in& server) { return SameHost(server, datagram->from); });
      if (sender == servers.end()) continue;
      const CloudAnswer answer(datagram->data);
      if (answer.ParseCmd() == 0) continue;
      const long time = atol(answer.Text("time").c_str());
      if (answer.ParseCmd() == kFoundAtServer && time > newestTime) {
        newestTime = time;
        newest = *sender;
      }
      if (answer.ParseCmd() == kUnknownAtServer) ++refusals;
      servers.erase(sender);
    }
  }
  if (refusals > 0 && refusals == all) {
    deviceLog(kLogDetail, "RAI task: [%s]RetrieveYoraFromAllYoras Over: failed invalid id",
              id.c_str());
    return std::nullopt;
  }
  return Tell("RetrieveYoraFromAllYoras", id, newest);
}

}  // namespace

Address CloudServers::Find(const std::string& id, const Stop& stop) {
  const base::Settings& settings = base::settings();
  base::UdpSocket socket;
  if (!socket) return std::nullopt;
  Address gateway;
  if (!settings.gatewayHost.empty()) {
    gateway = WithPort(names_.Get(settings.gatewayHost, stop), settings.gatewayPort);
  }
  if (gateway) {
    const Address server = AskGateway(socket, *gateway, id, stop);
    if (Tell("RetrieveYoraFromGw", id, server)) return server;
  }

  const std::string& host = settings.serverListHost;
  const List servers = host.empty() ? std::nullopt : lists_.Get(host, stop);
  const Address server = servers ? AskServers(socket, *servers, id, stop) : std::nullopt;
  if (server && gateway) {
    // Report the server to the gateway, so that the next client needn't ask all servers.
    socket.Send(CloudMessage(kReportToGateway, std::to_string(base::WallClockMs() / 1000),
                             Element("id", id) + Element("ip", base::AddressText(*server))),
                *gateway);
  }
  return server;
}

// Downloads the list of cloud servers, which has one IP address per line. Ignores all other lines,
// such as those of an error page.
CloudServers::List CloudServers::FetchList(const std::string& host, const Stop& stop) {
  const base::Settings& settings = base::settings();
  constexpr std::chrono::seconds kLimit{5};
  const base::Socket tcp = base::ConnectTcp(host, settings.serverListPort, kLimit, &stop);
  constexpr std::string_view kRequest = "GET /iplist_c.txt HTTP 1.1\r\n\r\n\r\n";
  if (!tcp || !base::SendAll(tcp.fd(), kRequest.data(), kRequest.size(), kLimit)) {
    deviceLog(kLogDetail, "RAI fetchYoraSvrList: Connect failed!");
    return std::nullopt;
  }
  constexpr size_t kLongestList = 64 * 1024;
  const std::string text = base::ReceiveHttp(tcp.fd(), kLongestList, Clock::now() + kLimit, &stop);
  const auto answer = base::ReadHttpHead(text);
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

Address FindPublicBubble(const std::string& id, const sockaddr_in& cloudServer, const Stop& stop) {
  base::UdpSocket socket;
  sockaddr_in server = cloudServer;
  server.sin_port = htons(base::settings().publicAddressPort);
  for (const int wait : {500, 1000, 1500, 2000, 2500}) {
    if (!socket || !socket.Send("zhuanfa10001&&&" + id + "---12+++***1###", server)) break;
    const auto deadline = Clock::now() + milliseconds(wait);
    while (const auto answer = socket.Receive(deadline, &stop)) {
      if (!SameHost(answer->from, server) || answer->data.find("myserver") == std::string::npos) {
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
      return Tell("RetrieveBubbleFromYora", id, base::ParseIpv4(address, port));
    }
    if (stop) break;
  }
  return Tell("RetrieveBubbleFromYora", id, std::nullopt);
}

}  // namespace discovery
