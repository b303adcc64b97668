#include "p2p_link/link/gateway.h"

#include <algorithm>
#include <optional>

#include "base/settings.h"
#include "base/text_codec.h"
#include "base/text_format.h"
#include "p2p_link/http.h"
#include "p2p_link/link/json.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using base::kLogResult;
using namespace std::chrono_literals;

constexpr auto kLimit = 10s;
constexpr auto kAttemptLimit = 6s;
constexpr int kAttempts = 4;
constexpr int kDeviceUnknown = 1008;

// Nothing when the gateway doesn't answer.
std::optional<std::string> Ask(const std::string& path, const LinkOptions& options,
                               Clock::time_point deadline, const std::atomic<bool>& stop) {
  const base::Settings& settings = base::settings();
  const std::string host =
      options.gateway ? base::AddressText(*options.gateway) : settings.linkGatewayHost;
  const int port = options.gateway ? ntohs(options.gateway->sin_port) : settings.linkGatewayPort;
  if (host.empty()) return std::nullopt;

  HttpRequest request{.url = "http://" + host + ":" + std::to_string(port) + path,
                      .headers = {"Connection: close", "User-Agent: VLNK"},
                      .toGateway = true};
  std::optional<std::string> answer;
  for (int i = 0; i < kAttempts && !answer && !stop && Clock::now() < deadline; ++i) {
    const auto left = std::chrono::ceil<base::milliseconds>(deadline - Clock::now());
    request.limit = std::min<base::milliseconds>(kAttemptLimit, left);
    answer = Fetch(request, stop);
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
  const auto server = base::ParseIpv4(reply.Text("ipv4"), 0);
  const auto echo = base::ParseIpv4(reply.Text("echo.ipv4"),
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

Introduction AskGateway(const std::string& uid, const LinkOptions& options,
                        Clock::time_point deadline, const std::atomic<bool>& stop) {
  const std::string path = base::Format("/address/client?id=%s&ch_count=4&extconv=3&r=%llu",
                                        base::url_encode(uid).c_str(),
                                        static_cast<unsigned long long>(base::WallClockMs()));
  const std::optional<std::string> answer =
      Ask(path, options, std::min(deadline, Clock::now() + kLimit), stop);
  if (answer) return ReadReply(uid, *answer);
  linkLog(kLogResult, "uid:%s no answer from the gateway", uid.c_str());
  return {.result = kGatewayFailed};
}

}  // namespace p2p_link
