#include "device_link/cloud/statistics.h"

#include <utility>

#include "base/digest.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "base/udp.h"
#include "device_link/client_info.h"
#include "discovery/cloud_message.h"

namespace device_link {

using base::Clock;
using discovery::Element;

namespace {

std::string AboutClient(const char* libraryVersion) {
  const auto info = [](const char* name, ClientInfo::Index index) {
    return std::string("&") + name + "=" + base::EscapeXml(ClientInfo::GetClientInfo(index));
  };
  return info("ct", ClientInfo::kClientType) + info("bid", ClientInfo::kBundleId) +
         info("ver", ClientInfo::kVersion) + info(libraryVersion, ClientInfo::kLibraryVersion);
}

// Returns the rate in KB/s.
double Rate(uint64_t bytes, Clock::duration time) {
  return bytes / (std::chrono::duration<double, std::milli>(time).count() + 1);
}

}  // namespace

YoraStatistics::~YoraStatistics() {
  {
    const std::lock_guard lock(mutex_);
    ending_ = true;
  }
  added_.notify_all();
  if (thread_.joinable()) thread_.join();
}

void YoraStatistics::AddTask(Report report) {
  constexpr size_t kMostWaiting = 1000;  // each report takes seconds if the server doesn't answer
  const std::lock_guard lock(mutex_);
  if (reports_.size() == kMostWaiting) reports_.pop_front();
  reports_.push_back(std::move(report));
  if (!thread_.joinable()) base::StartThread(thread_, "statistics", [this] { Run(); });
  added_.notify_all();
}

void YoraStatistics::Run() {
  std::unique_lock lock(mutex_);
  for (;;) {
    added_.wait(lock, [&] { return ending_ || !reports_.empty(); });
    if (ending_) return;
    const Report report = std::move(reports_.front());
    reports_.pop_front();
    lock.unlock();
    Send(report);
    lock.lock();
  }
}

void YoraStatistics::Send(const Report& report) {
  constexpr int kTries = 3;
  constexpr base::milliseconds kAnswerLimit{1500};
  const auto server = addresses_.GetYoraAddr(report.id, ending_);
  if (!server) return;
  const std::string tick = std::to_string(base::WallClockMs() / 1000);
  std::string body = Element("id", report.id) + Element("session", report.session);
  // The servers expect every "&" in the result as it is, without XML escaping.
  if (report.event != kConnecting) body += "<result>" + report.result + "</result>";
  const std::string message = discovery::CloudMessage(report.event, tick, body);
  base::UdpSocket socket;
  for (int i = 0; i < kTries && !ending_; ++i) {
    if (!socket || !socket.Send(message, *server)) return;
    const auto answer = socket.Receive(Clock::now() + kAnswerLimit, &ending_);
    if (answer && answer->data.find(tick) != answer->data.npos) return;
  }
}

ConnectionReport::ConnectionReport(YoraStatistics& statistics)
    : statistics_(statistics),
      session_(base::Md5Text(std::to_string(base::RandomNumber())).substr(0, 15)) {}

void ConnectionReport::Add(YoraStatistics::Event event, const std::string& result) {
  constexpr size_t kLongestResult = 127;  // servers don't accept longer results
  std::unique_lock lock(mutex_);
  const std::string id = id_;
  lock.unlock();
  if (!id.empty()) statistics_.AddTask({event, id, session_, result.substr(0, kLongestResult)});
}

void ConnectionReport::Connecting(const std::string& id) {
  {
    const std::lock_guard lock(mutex_);
    id_ = id;
    connected_.reset();
  }
  Add(YoraStatistics::kConnecting, "");
}

void ConnectionReport::Connected(const std::string& protocol) {
  {
    const std::lock_guard lock(mutex_);
    connected_ = Clock::now();
  }
  received_ = 0;
  Add(YoraStatistics::kConnectResult, protocol + "2" + AboutClient("sver"));
}

void ConnectionReport::Failed(bool isOffline) {
  Add(YoraStatistics::kConnectResult, (isOffline ? "offline2" : "failed2") + AboutClient("sver"));
}

double ConnectionReport::ReceiveRate() {
  const std::lock_guard lock(mutex_);
  return connected_ ? Rate(received_, Clock::now() - *connected_) : 0;
}

void ConnectionReport::Closed() {
  std::unique_lock lock(mutex_);
  const auto connected = std::exchange(connected_, std::nullopt);
  lock.unlock();
  if (!connected) return;
  const Clock::duration time = Clock::now() - *connected;
  const uint64_t bytes = received_;
  Add(YoraStatistics::kConnectionEnded,
      base::Format("%.1fKB/s&t=%luB&d=%lds", Rate(bytes, time), bytes,
                   std::chrono::duration_cast<std::chrono::seconds>(time).count()) +
          AboutClient("sdkv"));
}

}  // namespace device_link
