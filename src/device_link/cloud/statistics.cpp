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
using discovery::MakeXmlElement;

namespace {

std::string DescribeClient(const char* libraryVersion) {
  const auto info = [](const char* name, ClientInfo::Index index) {
    return std::string("&") + name + "=" + base::EscapeXml(ClientInfo::GetClientInfo(index));
  };
  return info("ct", ClientInfo::kClientType) + info("bid", ClientInfo::kBundleId) +
         info("ver", ClientInfo::kVersion) + info(libraryVersion, ClientInfo::kLibraryVersion);
}

// Returns the rate in KB/s. The additional millisecond prevents a division by zero.
double CalculateRate(uint64_t bytes, Clock::duration time) {
  return bytes / (std::chrono::duration<double, std::milli>(time).count() + 1);
}

}  // namespace

YoraStatistics::~YoraStatistics() {
  {
    const std::lock_guard lock(mutex_);
    stopRequested_ = true;
  }
  reportAdded_.notify_all();
  if (thread_.joinable()) thread_.join();
}

void YoraStatistics::AddTask(Report report) {
  // If a cloud server doesn't answer, each report takes seconds, so the queue could grow without
  // limit.
  constexpr size_t kMaxQueuedReports = 1000;
  const std::lock_guard lock(mutex_);
  if (reports_.size() == kMaxQueuedReports) reports_.pop_front();
  reports_.push_back(std::move(report));
  if (!thread_.joinable())
    base::StartThread(thread_, "statistics", [this] { SendQueuedReports(); });
  reportAdded_.notify_all();
}

void YoraStatistics::SendQueuedReports() {
  std::unique_lock lock(mutex_);
  for (;;) {
    reportAdded_.wait(lock, [&] { return stopRequested_ || !reports_.empty(); });
    if (stopRequested_) return;
    const Report report = std::move(reports_.front());
    reports_.pop_front();
    lock.unlock();
    SendReport(report);
    lock.lock();
  }
}

void YoraStatistics::SendReport(const Report& report) {
  constexpr int kMaxAttempts = 3;
  constexpr base::milliseconds kAnswerTimeout{1500};
  const auto server = addresses_.GetYoraAddr(report.id, stopRequested_);
  if (!server) return;
  const std::string tick = std::to_string(base::WallClockMs() / 1000);
  std::string body = MakeXmlElement("id", report.id) + MakeXmlElement("session", report.session);
  // Don't escape the result for XML, because the servers expect every "&" in it unchanged.
  if (report.event != kConnecting) body += "<result>" + report.result + "</result>";
  const std::string message = discovery::MakeCloudMessage(report.event, tick, body);
  base::UdpSocket socket;
  for (int i = 0; i < kMaxAttempts && !stopRequested_; ++i) {
    if (!socket || !socket.Send(message, *server)) return;
    const auto answer = socket.Receive(Clock::now() + kAnswerTimeout, &stopRequested_);
    if (answer && answer->data.find(tick) != answer->data.npos) return;
  }
}

ConnectionReporter::ConnectionReporter(YoraStatistics& statistics)
    : statistics_(statistics),
      session_(base::Md5Hex(std::to_string(base::RandomNumber())).substr(0, 15)) {}

void ConnectionReporter::AddReport(YoraStatistics::Event event, const std::string& result) {
  constexpr size_t kMaxResultSize = 127;  // servers don't accept longer results
  std::unique_lock lock(mutex_);
  const std::string id = id_;
  lock.unlock();
  if (!id.empty()) statistics_.AddTask({event, id, session_, result.substr(0, kMaxResultSize)});
}

void ConnectionReporter::ReportConnecting(const std::string& id) {
  {
    const std::lock_guard lock(mutex_);
    id_ = id;
    connectedSince_.reset();
  }
  AddReport(YoraStatistics::kConnecting, "");
}

void ConnectionReporter::ReportConnected(const std::string& protocol) {
  {
    const std::lock_guard lock(mutex_);
    connectedSince_ = Clock::now();
  }
  receivedBytes_ = 0;
  AddReport(YoraStatistics::kConnectResult, protocol + "2" + DescribeClient("sver"));
}

void ConnectionReporter::ReportConnectFailure(bool isDeviceOffline) {
  AddReport(YoraStatistics::kConnectResult,
            (isDeviceOffline ? "offline2" : "failed2") + DescribeClient("sver"));
}

double ConnectionReporter::GetReceiveRateInKBps() {
  const std::lock_guard lock(mutex_);
  return connectedSince_ ? CalculateRate(receivedBytes_, Clock::now() - *connectedSince_) : 0;
}

void ConnectionReporter::ReportClosed() {
  std::unique_lock lock(mutex_);
  const auto connected = std::exchange(connectedSince_, std::nullopt);
  lock.unlock();
  if (!connected) return;
  const Clock::duration time = Clock::now() - *connected;
  const uint64_t bytes = receivedBytes_;
  AddReport(YoraStatistics::kConnectionEnded,
            base::Format("%.1fKB/s&t=%luB&d=%lds", CalculateRate(bytes, time), bytes,
                         std::chrono::duration_cast<std::chrono::seconds>(time).count()) +
                DescribeClient("sdkv"));
}

}  // namespace device_link
