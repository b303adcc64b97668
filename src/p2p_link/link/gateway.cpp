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

constexpr auto kClientTimeout = 10s;
constexpr auto kDeviceTimeout = 30s;
constexpr auto kAttemptTimeout = 6s;
constexpr int kMaxAttempts = 4;
// With this error code, the gateway tells a client that the device is unknown. In responses to
// devices, the same number has another meaning.
constexpr int kDeviceUnknownError = 1008;

struct HttpResult {
  std::optional<std::string> text;  // nullopt if the gateway hasn't responded
  bool isHostUnknown = false;       // no gateway is set, or its name can't be resolved
};

// Sends a request for this path to the gateway. If there is a body, sends it with POST. Repeats the
// request a few times if the gateway doesn't respond.
HttpResult SendRequest(const std::string& path, const std::string& body, const LinkOptions& options,
                       Clock::time_point deadline, const std::atomic<bool>& stop) {
  const base::Settings& settings = base::settings();
  const std::string host =
      options.gateway ? base::FormatIpAddress(*options.gateway) : settings.linkGatewayHost;
  const int port = options.gateway ? ntohs(options.gateway->sin_port) : settings.linkGatewayPort;
  if (host.empty()) return {.isHostUnknown = true};

  HttpRequest request{.url = "http://" + host + ":" + std::to_string(port) + path,
                      .headers = {"Connection: close", "User-Agent: VLNK"},
                      .body = body,
                      .isForAddressGateway = true};
  HttpResult reply;
  for (int i = 0; i < kMaxAttempts && !reply.text && !stop && Clock::now() < deadline; ++i) {
    const auto left = std::chrono::ceil<base::milliseconds>(deadline - Clock::now());
    request.timeout = std::min<base::milliseconds>(kAttemptTimeout, left);
    reply.text = SendHttpRequest(request, stop, &reply.isHostUnknown);
  }
  return reply;
}

// Logs and returns the error in the gateway's response, or returns nullopt if there is no error.
std::optional<int> ReadGatewayError(const std::string& subject, const Json& reply) {
  const auto error = reply.GetNumber("error");
  if (error.value_or(-1) == -1) return std::nullopt;
  linkLog(base::kLogError, "%s error[%d/%s:%s]", subject.c_str(), static_cast<int>(*error),
          reply.GetText("message").c_str(), reply.GetText("detail").c_str());
  return static_cast<int>(*error);
}

PeerAddress ReadServerAddress(const Json& reply) {
  const auto address = base::ParseIpv4(reply.GetText("ipv4"), 0);
  if (!address) return {};
  const auto port = [&](const char* name) {
    return static_cast<uint16_t>(reply.GetNumber(name).value_or(0));
  };
  return {.ip = address->sin_addr, .udpPort = port("udpport"), .tcpPort = port("tcpport")};
}

void LogInvalidJson(const std::string& text) {
  linkLog(base::kLogError, "invalid json:%.1000s", text.c_str());
}

GatewayResponse ReadClientResponse(const std::string& uid, const std::string& text) {
  const Json reply(text);
  if (!reply) LogInvalidJson(text);
  if (const auto error = ReadGatewayError("uid:" + uid, reply)) {
    return {.result = *error == kDeviceUnknownError ? kDeviceNotRegistered : kGatewayFailed};
  }
  const PeerAddress server = ReadServerAddress(reply);
  const auto echo = base::ParseIpv4(
      reply.GetText("echo.ipv4"), static_cast<uint16_t>(reply.GetNumber("echo.port").value_or(0)));
  if (server.ip.s_addr == 0 || !echo) {
    linkLog(base::kLogError, "uid:%s no server in the gateway's answer", uid.c_str());
    return {.result = kGatewayFailed};
  }
  const auto number = [&](const char* name) {
    return static_cast<uint32_t>(reply.GetNumber(name).value_or(0));
  };
  return {.server = server,
          .echoServer = *echo,
          .tcpOnly = number("forcetcp") == 1,
          .session = number("sid"),
          .serverKey = number("apconv"),
          .deviceKey = number("adconv"),
          .relayKey = number("amconv")};
}

}  // namespace

GatewayResponse QueryGateway(const std::string& uid, const LinkOptions& options,
                             const std::atomic<bool>& stop) {
  const std::string path = base::Format("/address/client?id=%s&ch_count=4&extconv=3&r=%llu",
                                        base::url_encode(uid).c_str(),
                                        static_cast<unsigned long long>(base::WallClockMs()));
  const HttpResult reply = SendRequest(path, "", options, Clock::now() + kClientTimeout, stop);
  if (reply.text) return ReadClientResponse(uid, *reply.text);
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
  constexpr int kMostChannels = 128;  // clients can only request this many channels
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

RegistrationResponse RegisterDevice(const iot_init_info_t& device, const LinkOptions& options,
                                    const std::atomic<bool>& stop) {
  const std::string number = ReadTextField(device.sn);
  const std::string path =
      "/address/device?sn=" + base::url_encode(number) + "&max_ch=" + std::to_string(device.max_ch);
  const std::string body = base::Format(
      "sn=%s&module=%s&odm=%s&hwcode=%s&fwversion=%s&version=%s&area=%s&install_type=%d&"
      "cloudrecord=%d&stream_des=%s&r=%llu",
      number.c_str(), ReadTextField(device.module).c_str(),
      ReadTextField(device.odm).substr(0, 15).c_str(),
      ReadTextField(device.hwcode).substr(0, 15).c_str(),
      VersionDigits(ReadTextField(device.fwversion)).c_str(),
      VersionDigits(IOT_GetVersion()).c_str(), ReadTextField(device.area).substr(0, 7).c_str(),
      device.install_type, device.cloudrecord, DescribeStreams(device.max_ch).c_str(),
      static_cast<unsigned long long>(base::WallClockMs()));
  const auto [text, isHostUnknown] =
      SendRequest(path, body, options, Clock::now() + kDeviceTimeout, stop);
  if (!text) return {.result = isHostUnknown ? kGatewayNameUnresolved : kGatewayUnreachable};

  const Json reply(*text);
  if (!reply) {
    LogInvalidJson(*text);
    return {.result = kGatewayResponseInvalid};
  }
  if (const auto error = ReadGatewayError("sn:" + number, reply)) {
    linkLog(base::kLogError, "emsg:%s sn:%s", reply.GetText("message").c_str(), number.c_str());
    return {.result = ToDeviceResult(*error)};
  }
  const RegistrationResponse response{
      .id = reply.GetText("id"),
      .server = ReadServerAddress(reply),
      .serverKey = static_cast<uint32_t>(reply.GetNumber("pconv").value_or(0)),
      .tcpOnly = reply.GetNumber("forcetcp") == 1,
      .stunServer = reply.GetText("stun.ipv4")};
  const bool isComplete = !response.id.empty() && response.server.udpPort != 0 &&
                          response.server.tcpPort != 0 && response.serverKey != 0;
  if (!isComplete) return {.result = kRegistrationFailed};
  linkLog(base::kLogResult, "sn:%s id:%s dp:%u forcetcp:%d", number.c_str(), response.id.c_str(),
          response.serverKey, response.tcpOnly);
  return response;
}

}  // namespace p2p_link
