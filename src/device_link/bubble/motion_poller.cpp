#include "device_link/bubble/motion_poller.h"

#include <sys/socket.h>

#include <cstdlib>
#include <string_view>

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

struct Answer {
  size_t size = 0;  // of the whole answer as announced; 0 while its head isn't there
  bool isOk = false;
  std::string_view body = {};
};

Answer ReadHttp(std::string_view received) {
  const bool hasCr = received.find("\r\n\r\n") != received.npos;
  const std::string_view emptyLine = hasCr ? "\r\n\r\n" : "\n\n";
  const size_t headEnd = received.find(emptyLine);
  if (headEnd == received.npos) return {};
  const std::string head(received.substr(0, headEnd));
  const size_t bodyStart = headEnd + emptyLine.size();

  size_t bodySize = 0;
  const size_t field = head.find("Content-Length");
  const size_t colon = head.find(':', field);
  if (colon != head.npos) bodySize = std::strtoul(&head[colon + 1], nullptr, 10);
  return {.size = bodyStart + std::min(bodySize, kLongestAnswer),
          .isOk = head.substr(0, head.find('\n')).find("200") != head.npos,
          .body = received.substr(bodyStart)};
}

}  // namespace

bool CIpcMotionDetection::startMotionDetection(const sockaddr_in& camera,
                                               const base::Login& login) {
  const std::lock_guard lock(startMutex_);
  End();
  stopping_ = false;
  camera_ = camera;
  request_ = MakeRequest(camera, login);
  if (!Connect()) {
    base::deviceLog(base::kLogResult, "motion detection: Connect to server failed!");
    return false;
  }
  thread_ = std::thread(&CIpcMotionDetection::Run, this);
  return true;
}

void CIpcMotionDetection::stopMotionDetection() {
  stopping_ = true;  // ends a start that is still connecting
  const std::lock_guard lock(startMutex_);
  End();
}

void CIpcMotionDetection::End() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
    socket_.Shutdown();
  }
  stopped_.notify_all();
  if (thread_.joinable()) thread_.join();
}

bool CIpcMotionDetection::Connect() {
  base::Socket fresh = base::ConnectTcp(camera_, kConnectLimit, &stopping_);
  const std::lock_guard lock(mutex_);
  if (!fresh || stopping_) return false;
  socket_ = std::move(fresh);
  return true;
}

// False when polling is to stop.
bool CIpcMotionDetection::WaitUntil(Clock::time_point time) {
  std::unique_lock lock(mutex_);
  return !stopped_.wait_until(lock, time, [this] { return stopping_.load(); });
}

void CIpcMotionDetection::Run() {
  base::NameThread("motion poller");
  do {
    Clock::time_point next;
    do {
      next = Clock::now() + kInterval;
    } while (Ask() && WaitUntil(next));
  } while (Reconnect());
}

bool CIpcMotionDetection::Reconnect() {
  while (WaitUntil(Clock::now() + kReconnectInterval)) {
    if (Connect()) return true;
  }
  return false;
}

// One question and its answer; false when the connection can't be used any more.
bool CIpcMotionDetection::Ask() {
  if (!base::SendAll(socket_.fd(), request_.data(), request_.size(), kSendLimit)) return false;
  std::string received;
  Answer answer;
  while (answer.size == 0 || received.size() < answer.size) {
    char piece[1024];
    const ssize_t count = recv(socket_.fd(), piece, sizeof piece, 0);
    if (count <= 0) return false;
    received.append(piece, count);
    if (received.size() > kLongestAnswer) return false;
    answer = ReadHttp(received);
  }
  if (received.size() > answer.size) return false;
  if (answer.isOk && (answer.body == "true" || answer.body == "false")) {
    onSignal_(answer.body == "true");
  }
  return true;
}

}  // namespace device_link::bubble
