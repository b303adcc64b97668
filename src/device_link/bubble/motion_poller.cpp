#include "device_link/bubble/motion_poller.h"

#include <array>
#include <string_view>

#include "base/http_answer.h"
#include "base/log.h"
#include "base/text_codec.h"

namespace device_link::bubble {
namespace {

using base::Clock;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr seconds kConnectLimit{5};
constexpr seconds kSendLimit{1};
constexpr seconds kInterval{1};
constexpr milliseconds kReconnectInterval{500};
constexpr size_t kLongestAnswer = 10239;

std::string MakeRequest(const sockaddr_in& camera, const base::Login& login) {
  return "GET /NetSDK/Video/motionDetection/channel/1/status HTTP/1.1\r\nHost: " +
         base::AddressText(camera) + "\r\nConnection: keep-alive\r\nAuthorization: Basic " +
         base::BASE64_encode(login.user + ":" + login.password) +
         "\r\nCookie: kemuipcam_lang=zh-cn\r\n\r\n";
}

}  // namespace

bool CIpcMotionDetection::startMotionDetection(const sockaddr_in& camera,
                                               const base::Login& login) {
  const auto link = std::make_shared<base::TcpLink>();
  Replace(link);
  if (!link->Connect(camera, kConnectLimit)) {
    base::deviceLog(base::kLogResult, "motion detection: Connect to server failed!");
    return false;
  }
  return link->Start("motion poller",
                     [=, this, &link = *link, request = MakeRequest(camera, login)] {
                       Run(link, camera, request);
                     });
}

void CIpcMotionDetection::stopMotionDetection() {
  {
    const std::lock_guard lock(mutex_);
    // The callback has called this function, so waiting for the polling thread would never end. The
    // next call that starts or stops the polling waits for the thread instead.
    if (link_ && link_->IsInside()) return link_->Close();
  }
  Replace(nullptr);
}

// Replaces the link to the camera, and closes the previous link even if it is still connecting.
void CIpcMotionDetection::Replace(std::shared_ptr<base::TcpLink> link) {
  {
    const std::lock_guard lock(mutex_);
    link_.swap(link);
  }
  if (link) link->Close();
}

void CIpcMotionDetection::Run(base::TcpLink& link, const sockaddr_in& camera,
                              const std::string& request) {
  Clock::time_point next = Clock::now();
  while (link.WaitUntil(next)) {
    next = Clock::now() + kInterval;
    if (Ask(link, request)) continue;
    while (link.WaitUntil(Clock::now() + kReconnectInterval)) {
      if (link.Connect(camera, kConnectLimit)) break;
    }
  }
}

// Sends one request and reads the response. Returns false if the connection is no longer usable.
bool CIpcMotionDetection::Ask(base::TcpLink& link, const std::string& request) {
  if (!link.Send(request, kSendLimit)) return false;
  std::string received;
  while (received.size() <= kLongestAnswer) {
    std::array<uint8_t, 1024> piece;
    const size_t count = link.Receive(piece);
    if (count == 0) return false;
    received.append(piece.begin(), piece.begin() + count);
    const auto answer = base::ReadHttpHead(received);
    if (!answer) continue;
    // A response without a Content-Length is treated as empty, because its end is unknown.
    const size_t length = answer->length.value_or(0);
    if (length == 0) return true;
    const std::string_view body = std::string_view(received).substr(answer->bodyStart);
    if (body.size() < length) continue;
    if (body.size() > length) return false;
    if (answer->status == 200 && (body == "true" || body == "false")) onSignal_(body == "true");
    return true;
  }
  return false;
}

}  // namespace device_link::bubble
