#include "device_link/bubble/motion_poller.h"

#include <array>
#include <string_view>

#include "base/http_response.h"
#include "base/log.h"
#include "base/text_codec.h"

namespace device_link::bubble {
namespace {

using base::Clock;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr seconds kConnectTimeout{5};
constexpr seconds kSendTimeout{1};
constexpr seconds kPollInterval{1};
constexpr milliseconds kReconnectInterval{500};
constexpr size_t kMaxResponseSize = 10239;

std::string MakeRequest(const sockaddr_in& camera, const base::Login& login) {
  return "GET /NetSDK/Video/motionDetection/channel/1/status HTTP/1.1\r\nHost: " +
         base::FormatIpAddress(camera) + "\r\nConnection: keep-alive\r\nAuthorization: Basic " +
         base::BASE64_encode(login.user + ":" + login.password) +
         "\r\nCookie: kemuipcam_lang=zh-cn\r\n\r\n";
}

}  // namespace

bool CIpcMotionDetection::startMotionDetection(const sockaddr_in& camera,
                                               const base::Login& login) {
  const auto link = std::make_shared<base::TcpLink>();
  ReplaceLink(link);
  if (!link->Connect(camera, kConnectTimeout)) {
    base::deviceLog(base::kLogResult, "motion detection: Connect to server failed!");
    return false;
  }
  return link->StartReceiving("motion poller",
                              [=, this, &link = *link, request = MakeRequest(camera, login)] {
                                PollUntilClosed(link, camera, request);
                              });
}

void CIpcMotionDetection::stopMotionDetection() {
  {
    const std::lock_guard lock(mutex_);
    // If this is the polling thread, only close the link, because a thread can't wait for itself.
    // The next call of startMotionDetection or stopMotionDetection waits until the thread has
    // ended.
    if (link_ && link_->IsOnReceiveThread()) return link_->Close();
  }
  ReplaceLink(nullptr);
}

// Replaces the link to the camera, and closes the previous link even if it is still connecting.
void CIpcMotionDetection::ReplaceLink(std::shared_ptr<base::TcpLink> link) {
  {
    const std::lock_guard lock(mutex_);
    link_.swap(link);
  }
  if (link) link->Close();
}

void CIpcMotionDetection::PollUntilClosed(base::TcpLink& link, const sockaddr_in& camera,
                                          const std::string& request) {
  Clock::time_point next = Clock::now();
  while (link.WaitUnlessClosed(next)) {
    next = Clock::now() + kPollInterval;
    if (SendPollRequest(link, request)) continue;
    while (link.WaitUnlessClosed(Clock::now() + kReconnectInterval)) {
      if (link.Connect(camera, kConnectTimeout)) break;
    }
  }
}

// Sends one request and reads the response. Returns false if the connection is no longer usable.
bool CIpcMotionDetection::SendPollRequest(base::TcpLink& link, const std::string& request) {
  if (!link.Send(request, kSendTimeout)) return false;
  std::string received;
  while (received.size() <= kMaxResponseSize) {
    std::array<uint8_t, 1024> chunk;
    const size_t count = link.Receive(chunk);
    if (count == 0) return false;
    received.append(chunk.begin(), chunk.begin() + count);
    const auto response = base::ParseHttpHeaders(received);
    if (!response) continue;
    // A response without a Content-Length is treated as empty, because its end is unknown.
    const size_t length = response->contentLength.value_or(0);
    if (length == 0) return true;
    const std::string_view body = std::string_view(received).substr(response->bodyStart);
    if (body.size() < length) continue;
    if (body.size() > length) return false;
    if (response->status == 200 && (body == "true" || body == "false"))
      onMotionState_(body == "true");
    return true;
  }
  return false;
}

}  // namespace device_link::bubble
