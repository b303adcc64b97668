#include "p2p_link/link/gateway.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "base/settings.h"
#include "base/text_codec.h"
#include "base/text_format.h"
#include "p2p_link/http_client.h"
#include "p2p_link/json.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr auto kLimit = 10s;
constexpr auto kDeviceLimit = 30s;
constexpr auto kAttemptLimit = 6s;
constexpr int kAttempts = 4;
constexpr int kDeviceUnknown = 1008;  // only in responses to clients

struct Reply {
  std::optional<std::string> text;  // nullopt if the gateway doesn't respond
  bool hasNoAddress = false;        // there is no gateway, or its name can't be resolved
};

// Requests the path from the gateway, with POST if there is a body. Tries several times until the
// gateway responds.
Reply Ask(const std::string& path, const std::string& body, const LinkOptions& options,
          Clock::time_point deadline, const std::atomic<bool>& stop) {
  const base::Settings& settings = base::settings();
  const std::string host =
      options.gateway ? base::AddressText(*options.gateway) : settings.linkGatewayHost;
  const int port = options.gateway ? ntohs(options.gateway->sin_port) : settings.linkGatewayPort;
  if (host.empty()) return {.hasNoAddress = true};

  HttpRequest request{.url = "http://" + host + ":" + std::to_string(port) + path,
                      .headers = {"Connection: close", "User-Agent: VLNK"},
                      .body = body,
                      .toGateway = true};
  Reply reply;
  for (int i = 0; i < kAttempts && !reply.text && !stop && Clock::now() < deadline; ++i) {
    const auto left = std::chrono::ceil<base::milliseconds>(deadline - Clock::now());
    request.limit = std::min<base::milliseconds>(kAttemptLimit, left);
    reply.text = Fetch(request, stop, &reply.hasNoAddress);
  }
  return reply;
}

// Logs and returns the error in the gateway's response, or returns nullopt if there is no error.
std::optional<int> ReadError(const std::string& who, const Json& reply) {
  const auto error = reply.Number("error");
  if (error.value_or(-1) == -1) return std::nullopt;
  linkLog(base::kLogError, "%s error[%d/%s:%s]", who.c_str(), static_cast<int>(*error),
          reply.Text("message").c_str(), reply.Text("detail").c_str());
  return static_cast<int>(*error);
}

PeerAddress ReadServer(const Json& reply) {
  const auto address = base::ParseIpv4(reply.Text("ipv4"), 0);
  if (!address) return {};
  const auto port = [&](const char* name) {
    return static_cast<uint16_t>(reply.Number(name).value_or(0));
  };
  return {.ip = address->sin_addr, .udpPort = port("udpport"), .tcpPort = port("tcpport")};
}

void LogNoJson(const std::string& text) {
  linkLog(base::kLogError, "invalid json:%.1000s", text.c_str());
}

Introduction ReadReply(const std::string& uid, const std::string& text) {
  const Json reply(text);
  if (!reply) LogNoJson(text);
  if (const auto error = ReadError("uid:" + uid, reply)) {
    return {.result = *error == kDeviceUnknown ? kDeviceNotRegistered : kGatewayFailed};
  }
  const PeerAddress server = ReadServer(reply);
  const auto echo = base::ParseIpv4(reply.Text("echo.ipv4"),
                                    static_cast<uint16_t>(reply.Number("echo.port").value_or(0)));
  if (server.ip.s_addr == 0 || !echo) {
    linkLog(base::kLogError, "uid:%s no server in the gateway's answer", uid.c_str());
    return {.result = kGatewayFailed};
  }
  const auto number = [&](const char* name) {
    return static_cast<uint32_t>(reply.Number(name).value_or(0));
  };
  return {.server = server,
          .echo = *echo,
          .tcpOnly = number("forcetcp") == 1,
          .session = number("sid"),
          .serverKey = number("apconv"),
          .deviceKey = number("adconv"),
          .relayKey = number("amconv")};
}

}  // namespace

Introduction AskGateway(const std::string& uid, const LinkOptions& options,
                        const std::atomic<bool>& stop) {
  const std::string path = base::Format("/address/client?id=%s&ch_count=4&extconv=3&r=%llu",
                                        base::url_encode(uid).c_str(),
                                        static_cast<unsigned long long>(base::WallClockMs()));
  const Reply reply = Ask(path, "", options, Clock::now() + kLimit, stop);
  if (reply.text) return ReadReply(uid, *reply.text);
  linkLog(base::kLogError, "uid:%s no answer from the gateway", uid.c_str());
  return {.result = kGatewayFailed};
}

// --- Registration of devices

namespace {

// Converts "1.2.3.2" to "01020302". Returns an empty string if there is no version.
std::string VersionDigits(const std::string& version) {
  unsigned part[4] = {};
  std::sscanf(version.c_str(), "%u.%u.%u.%u", &part[0], &part[1], &part[2], &part[3]);
  const std::string digits =
      base::Format("%02u%02u%02u%02u", part[0], part[1], part[2], part[3]).substr(0, 8);
  return digits == "00000000" ? "" : digits;
}

std::string DescribeStreams(int channels) {
  constexpr int kMostChannels = 128;  // clients can't request more channels
  channels = std::clamp(channels, 0, kMostChannels);
  std::string text = "{\"ch_count\":" + std::to_string(channels) + ",\"channels\":[";
  for (int i = 0; i < channels; ++i) {
    text += (i == 0 ? "" : ",") + base::Format("{\"ch_id\":%d,\"stream\":[0,1]}", i);
  }
  return text + "]}";
}

int ToDeviceResult(int error) {
  switch (error) {
    case 1007:
      return kSerialNumberUnknown;
    case 1008:
      return kGatewayBusy;
    case 1009:
      return kSerialNumberInvalid;
  }
  return kRegistrationFailed;
}

}  // namespace

DeviceIntroduction RegisterDevice(const iot_init_info_t& device, const LinkOptions& options,
                                  const std::atomic<bool>& stop) {
  const std::string number = TextOf(device.sn);
  const std::string path =
      "/address/device?sn=" + base::url_encode(number) + "&max_ch=" + std::to_string(device.max_ch);
  const std::string body = base::Format(
      "sn=%s&module=%s&odm=%s&hwcode=%s&fwversion=%s&version=%s&area=%s&install_type=%d&"
      "cloudrecord=%d&stream_des=%s&r=%llu",
      number.c_str(), TextOf(device.module).c_str(), TextOf(device.odm).substr(0, 15).c_str(),
      TextOf(device.hwcode).substr(0, 15).c_str(), VersionDigits(TextOf(device.fwversion)).c_str(),
      VersionDigits(IOT_GetVersion()).c_str(), TextOf(device.area).substr(0, 7).c_str(),
      device.install_type, device.cloudrecord, DescribeStreams(device.max_ch).c_str(),
      static_cast<unsigned long long>(base::WallClockMs()));
  const auto [text, hasNoAddress] = Ask(path, body, options, Clock::now() + kDeviceLimit, stop);
  if (!text) return {.result = hasNoAddress ? kGatewayHasNoAddress : kGatewayUnreachable};

  const Json reply(*text);
  if (!reply) {
    LogNoJson(*text);
    return {.result = kGatewayNotUnderstood};
  }
  if (const auto error = ReadError("sn:" + number, reply)) {
    linkLog(base::kLogError, "emsg:%s sn:%s", reply.Text("message").c_str(), number.c_str());
    return {.result = ToDeviceResult(*error)};
  }
  const DeviceIntroduction introduction{
      .id = reply.Text("id"),
      .server = ReadServer(reply),
      .serverKey = static_cast<uint32_t>(reply.Number("pconv").value_or(0)),
      .tcpOnly = reply.Number("forcetcp") == 1,
      .stunServer = reply.Text("stun.ipv4")};
  const bool isWhole = !introduction.id.empty() && introduction.server.udpPort != 0 &&
                       introduction.server.tcpPort != 0 && introduction.serverKey != 0;
  if (!isWhole) return {.result = kRegistrationFailed};
  linkLog(base::kLogResult, "sn:%s id:%s dp:%u forcetcp:%d", number.c_str(),
          introduction.id.c_str(), introduction.serverKey, introduction.tcpOnly);
  return introduction;
}

}  // namespace p2p_link
