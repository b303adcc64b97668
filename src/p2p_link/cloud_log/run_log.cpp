#include "p2p_link/cloud_log/run_log.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "base/clock.h"
#include "base/digest.h"
#include "base/settings.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "p2p_link/cloud_log/credentials.h"
#include "p2p_link/http_client.h"

namespace p2p_link {
namespace {

using namespace std::chrono_literals;

constexpr size_t kMaxQueuedFiles = 100;
constexpr const char* kMonths[] = {"Jan",  "Feb", "Mar",  "Apr", "May", "June",
                                   "July", "Aug", "Sept", "Oct", "Nov", "Dec"};
constexpr const char* kLevels[] = {"trace", "info", "warning", "error", "crit"};

tm ToUtcTime(uint64_t ms) {
  const auto seconds = static_cast<time_t>(ms / 1000);
  tm utc;
  gmtime_r(&seconds, &utc);
  return utc;
}

}  // namespace

// --- Uploads

RunLogUploader::~RunLogUploader() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  changed_.notify_all();
  if (thread_.joinable()) thread_.join();
}

bool RunLogUploader::QueueLogFile(std::string content) {
  {
    const std::lock_guard lock(mutex_);
    if (base::settings().runLogServer.empty() || files_.size() == kMaxQueuedFiles) return false;
    const bool isRunning =
        thread_.joinable() || base::StartThread(thread_, "run_log", [this] { SendQueuedFiles(); });
    if (!isRunning) return false;
    files_.push_back(std::move(content));
  }
  changed_.notify_all();
  return true;
}

void RunLogUploader::SendQueuedFiles() {
  constexpr auto kFirstRetryDelay = 1s;
  constexpr auto kMaxRetryDelay = 5min;
  base::Clock::duration retryDelay = kFirstRetryDelay;
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return stop_ || !files_.empty(); });
    if (stop_) return;
    const std::string text = files_.front();
    lock.unlock();
    const bool isSent = SendLogFile(text);
    lock.lock();
    if (isSent) {
      files_.pop_front();
      retryDelay = kFirstRetryDelay;
    } else {
      changed_.wait_for(lock, retryDelay, [this] { return stop_.load(); });
      retryDelay = std::min<base::Clock::duration>(2 * retryDelay, kMaxRetryDelay);
    }
  }
}

bool RunLogUploader::SendLogFile(const std::string& content) {
  const std::string server = base::settings().runLogServer;
  const std::optional<RequestSignature> proof = GetSignatureForNextRequest(server, stop_);
  if (!proof) return false;
  const uint64_t now = base::WallClockMs();
  const tm utc = ToUtcTime(now);
  const std::string name =
      base::Format("%s_%s_%04d%02d%02d_%02d%02d%02d_%d.txt", origin_.topic.c_str(),
                   origin_.source.c_str(), utc.tm_year + 1900, utc.tm_mon + 1, utc.tm_mday,
                   utc.tm_hour, utc.tm_min, utc.tm_sec, static_cast<int>(now % 1000));
  const HttpRequest request{
      .url = server + "/runlog/post?r=" + std::to_string(base::RandomNumber()),
      .form = {{.name = "logfile", .value = content, .fileName = name},
               {.name = "sign", .value = proof->signature},
               {.name = "request_id", .value = proof->requestId},
               {.name = "md5", .value = base::Md5Hex(content)}}};
  const std::optional<std::string> answer = SendHttpRequest(request, stop_);
  return answer && !IsErrorResponse(*answer);
}

// --- The log

RunLog::RunLog(LogOrigin origin, std::string name, size_t maxSize, Sink sink)
    : origin_(std::move(origin)),
      name_(std::move(name)),
      maxSize_(maxSize),
      sink_(std::move(sink)) {}

RunLog::Result RunLog::Write(uint32_t session, Level level, const std::string& tag,
                             const std::string& message) {
  const tm utc = ToUtcTime(base::WallClockMs());
  const std::string line = base::Format(
      "[%02d/%s/%d:%02d:%02d:%02d] [%u] [%s] [%s] [%s] \"%s\" \"%s\"\r\n", utc.tm_mday,
      kMonths[utc.tm_mon], utc.tm_year + 1900, utc.tm_hour, utc.tm_min, utc.tm_sec, session,
      origin_.topic.c_str(), name_.c_str(), kLevels[level], tag.c_str(), message.c_str());
  if (sink_) sinkGate_.RunIfOpen([&] { sink_(level, line); });
  const std::lock_guard lock(mutex_);
  if (isLocked_) return Result::kBusy;
  if (maxSize_ != 0 && text_.size() + line.size() >= maxSize_) return Result::kFull;
  text_ += line;
  return Result::kDone;
}

RunLog::Result RunLog::Clear() {
  const std::lock_guard lock(mutex_);
  if (isLocked_) return Result::kBusy;
  text_ = {};
  return Result::kDone;
}

std::string RunLog::text() {
  const std::lock_guard lock(mutex_);
  return text_;
}

const std::string* RunLog::LockAndGetText() {
  const std::lock_guard lock(mutex_);
  return std::exchange(isLocked_, true) ? nullptr : &text_;
}

void RunLog::Unlock() {
  const std::lock_guard lock(mutex_);
  isLocked_ = false;
}

}  // namespace p2p_link
