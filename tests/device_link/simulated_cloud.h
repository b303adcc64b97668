// A simulated cloud on this machine. It tells clients the address of one device, which they then
// reach by hole punching.
#pragma once

#include <string>
#include <utility>

#include "base/settings.h"
#include "test_devices/udp_peer.h"

namespace device_link {

// Returns a cloud server's answer to a request. The answer repeats the request's tick. Returns an
// empty text if the message has no tick: it may be meant for a program that used the same port
// before.
inline std::string MakeCloudAnswer(int command, const std::string& request,
                                   const std::string& body) {
  const size_t tick = request.find("<tick>");
  if (tick == request.npos) return "";
  return "<yora ver=\"1.0\"><head><cmd>" + std::to_string(command) + "</cmd>" +
         request.substr(tick, request.find("</head>") - tick) + "</head>" + body + "</yora>";
}

class SimulatedCloud {
 public:
  // "method" is the device's transfer method: "" for reliable UDP, otherwise the RUX version.
  SimulatedCloud(uint16_t devicePort, std::string method)
      : devicePort_(devicePort), method_(std::move(method)) {
    base::Settings settings;
    settings.lanBroadcast = settings.gatewayHost = "127.0.0.1";
    settings.bubbleSearchPort = settings.soupDiscoverPort = silentPeer_.port();
    settings.gatewayPort = gateway_.port();
    settings.cloudServerPort = cloud_.port();
    base::SetSettings(settings);
  }
  ~SimulatedCloud() { base::SetSettings({}); }

 private:
  std::string AnswerRequest(const std::string& request) const {
    // The client reports that a connection has begun or ended. It only expects an answer with the
    // same tick, so return the request itself.
    if (request.find("<session>") != request.npos) return request;
    if (request.find("<cmd>20101</cmd>") == request.npos) return "";
    std::string body =
        "<dvrip>127.0.0.1</dvrip><dvrport>" + std::to_string(devicePort_) + "</dvrport>";
    if (!method_.empty()) body += "<transfer>" + method_ + "</transfer>";
    return MakeCloudAnswer(21101, request, body);
  }

  const uint16_t devicePort_;
  const std::string method_;
  const test_devices::UdpPeer silentPeer_{[](const std::string&) { return std::string(); }};
  const test_devices::UdpPeer gateway_{[](const std::string& request) {
    return MakeCloudAnswer(81001, request, "<ip>127.0.0.1</ip>");
  }};
  const test_devices::UdpPeer cloud_{
      [this](const std::string& request) { return AnswerRequest(request); }};
};

}  // namespace device_link
