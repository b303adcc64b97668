#include "p2p_link/link/gateway.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>

#include "base/settings.h"
#include "base/text_codec.h"
#include "base/text_format.h"
#include "p2p_link/link/json.h"
#include "p2p_link/link/results.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using base::kLogResult;
using namespace std::chrono_literals;

constexpr auto kLimit = 10s;
constexpr auto kStepLimit = 3s;
constexpr int kAttempts = 4;
constexpr int kDeviceUnknown = 1008;

// The whole answer, head and body; empty when none comes.
std::string Fetch(const std::string& path, Clock::time_point deadline,
                  const std::atomic<bool>& stop) {
  constexpr size_t kLongest = 16 * 1024;
  const base::Settings& settings = base::settings();
  const std::string request = base::Format(
      "GET %s HTTP/1.1\r\nHost: %s\r\nConnection: close\r\nUser-Agent: VLNK\r\nAccept: */*\r\n\r\n",
      path.c_str(), settings.linkGatewayHost.c_str());
  const base::Socket tcp =
      base::ConnectTcp(settings.linkGatewayHost, settings.linkGatewayPort, kStepLimit, &stop);
  if (!tcp || !base::SendAll(tcp.fd(), request.data(), request.size(), kStepLimit)) return {};

  constexpr base::milliseconds kLook{50};
  std::string answer;
  std::array<char, 4096> piece;
  while (!stop && Clock::now() < deadline && answer.size() < kLongest) {
    if (!base::WaitReadable(tcp.fd(), kLook)) continue;
    const ssize_t length = recv(tcp.fd(), piece.data(), piece.size(), 0);
    if (length <= 0) break;
    answer.append(piece.data(), length);
  }
  return answer;
}

Introduction ReadReply(const std::string& uid, std::string_view text) {
  const Json reply(text);
  if (const auto error = reply.Number("error"); error.value_or(-1) != -1) {
    linkLog(kLogResult, "uid:%s error[%d/%s:%s]", uid.c_str(), static_cast<int>(*error),
            reply.Text("message").c_str(), reply.Text("detail").c_str());
    return {.result = *error == kDeviceUnknown ? kDeviceNotRegistered : kGatewayFailed};
  }
  const auto server = base::ResolveIpv4(reply.Text("ipv4"), 0);
  const auto echo = base::ResolveIpv4(reply.Text("echo.ipv4"),
                                      static_cast<uint16_t>(reply.Number("echo.port").value_or(0)));
  if (!server || !echo) {
    linkLog(kLogResult, "uid:%s no server in the gateway's answer", uid.c_str());
    return {.result = kGatewayFailed};
  }
  const auto number = [&](const char* name) {
    return static_cast<uint32_t>(reply.Number(name).value_or(0));
  };
  return {.server = {.ip = server->sin_addr,
                     .udpPort = static_cast<uint16_t>(number("udpport")),
                     .tcpPort = static_cast<uint16_t>(number("tcpport"))},
          .echo = *echo,
          .tcpOnly = number("forcetcp") == 1,
          .session = number("sid"),
          .serverKey = number("apconv"),
          .deviceKey = number("adconv"),
          .relayKey = number("amconv")};
}

}  // namespace

Introduction AskGateway(const std::string& uid, Clock::time_point deadline,
                        const std::atomic<bool>& stop) {
  if (base::settings().linkGatewayHost.empty()) return {.result = kGatewayFailed};
  const std::string path = base::Format("/address/client?id=%s&ch_count=4&extconv=3&r=%llu",
                                        base::url_encode(uid).c_str(),
                                        static_cast<unsigned long long>(base::WallClockMs()));
  deadline = std::min(deadline, Clock::now() + kLimit);
  for (int i = 0; i < kAttempts && !stop && Clock::now() < deadline; ++i) {
    const std::string answer = Fetch(path, deadline, stop);
    const size_t body = answer.find("\r\n\r\n");
    // Some servers put the length of the body in front of it.
    const size_t object = body == answer.npos ? body : answer.find('{', body);
    if (object != answer.npos) return ReadReply(uid, std::string_view(answer).substr(object));
  }
  linkLog(kLogResult, "uid:%s no answer from the gateway", uid.c_str());
  return {.result = kGatewayFailed};
}

}  // namespace p2p_link
