#include "vlnk_log.h"

#include <algorithm>
#include <cstdarg>
#include <iterator>
#include <memory>
#include <mutex>

#include "base/handles.h"
#include "base/never_destroyed_singleton.h"
#include "base/text_format.h"
#include "p2p_link/cloud_log/cloud_log.h"
#include "p2p_link/cloud_log/run_log.h"

using namespace p2p_link;

struct vlnk_log_content_t {
  CloudLog::Record record;
};

struct vlnk_log_file_t {
  vlnk_log_file_t(const LogOrigin& origin, const std::string& name, size_t size,
                  vlnk_log_sink_t sink, void* user)
      : log(origin, name, size, [=, this](RunLog::Level level, const std::string& line) {
          if (sink) sink(this, level, line.c_str(), line.size(), user);
        }) {}

  RunLog log;
};

namespace {

using base::TextOrEmpty;

constexpr int kSuccess = 0;
constexpr int kNotInitialised = -1;
constexpr int kNoSuchFile = -2;
constexpr size_t kLongestName = 31;

// Everything that vlnk_log_init creates and vlnk_log_deinit destroys.
struct LogService {
  explicit LogService(const LogOrigin& itsOrigin)
      : origin(itsOrigin), log(itsOrigin), uploads(itsOrigin) {}

  const LogOrigin origin;
  CloudLog log;
  RunLogUploader uploads;
  base::Handles<vlnk_log_file_t> files;
};

struct ServiceSlot {
  std::mutex mutex;
  std::shared_ptr<LogService> service;  // guarded by mutex
};

ServiceSlot& serviceSlot() {
  return base::NeverDestroyedSingleton<ServiceSlot>();
}

std::shared_ptr<LogService> GetService() {
  const std::lock_guard lock(serviceSlot().mutex);
  return serviceSlot().service;
}

int ToResultCode(RunLog::Result result) {
  return result == RunLog::Result::kDone ? kSuccess : result == RunLog::Result::kBusy ? -3 : -4;
}

// Passes the log file to the function, and returns the function's result as a code of vlnk_log.h.
// Returns kNoSuchFile if the log file doesn't exist.
template <class Call>
int RunWithLogFile(const vlnk_log_file_t* file, Call call) {
  const std::shared_ptr<LogService> service = GetService();
  if (!service) return kNotInitialised;
  const std::shared_ptr<vlnk_log_file_t> found = service->files.Find(file);
  return found ? ToResultCode(call(found->log, *service)) : kNoSuchFile;
}

}  // namespace

int vlnk_log_init(uint32_t region, int8_t intranet, uint32_t topic, const char* source) {
  constexpr const char* kTopics[] = {"vlnk", "client", "devicemedia"};
  constexpr uint32_t kLastRegion = 1;
  const std::lock_guard lock(serviceSlot().mutex);
  if (serviceSlot().service) return kSuccess;
  if (region > kLastRegion || topic >= std::size(kTopics)) return -1;
  if (TextOrEmpty(source).size() > kLongestName) return -2;
  serviceSlot().service = std::make_shared<LogService>(LogOrigin{
      .topic = kTopics[topic], .source = TextOrEmpty(source), .isInCloudNetwork = intranet != 0});
  return kSuccess;
}

void vlnk_log_deinit() {
  std::unique_lock lock(serviceSlot().mutex);
  const std::shared_ptr<LogService> service = std::move(serviceSlot().service);
  // Unlock before the service is destroyed, because its destructor waits for threads.
  lock.unlock();
  if (!service) return;
  service->log.StopSending();
  for (const auto& file : service->files.RemoveAll()) file->log.StopCallingSink();
}

// --- Records

vlnk_log_content_t* vlnk_log_content_create() {
  return new vlnk_log_content_t;
}

vlnk_log_content_t* vlnk_log_content_create_from_json(const char* json) {
  auto record = CloudLog::ParseRecord(TextOrEmpty(json));
  return record ? new vlnk_log_content_t{std::move(*record)} : nullptr;
}

int vlnk_log_content_add_value(vlnk_log_content_t* content, const char* key, const char* value) {
  if (!content) return -1;
  content->record.emplace_back(TextOrEmpty(key), TextOrEmpty(value));
  return kSuccess;
}

void vlnk_log_content_release(vlnk_log_content_t* content) {
  delete content;
}

int vlnk_log_upload(int32_t sid, const vlnk_log_content_t* content) {
  const std::shared_ptr<LogService> service = GetService();
  if (!service) return kNotInitialised;
  if (!content) return -2;
  CloudLog::Record record = content->record;
  record.insert(record.begin(), {"sid", std::to_string(sid)});
  switch (service->log.SendRecord(record)) {
    case CloudLog::Result::kSent:
      return kSuccess;
    case CloudLog::Result::kFailed:
      return -3;
    case CloudLog::Result::kNoCredentials:
      break;
  }
  return -4;
}

// --- Files

vlnk_log_file_t* vlnk_log_file_create(uint64_t size, vlnk_log_sink_t sink, void* user,
                                      const char* name) {
  const std::shared_ptr<LogService> service = GetService();
  if (!service) return nullptr;
  return service->files.AddAndGetAddress(std::make_shared<vlnk_log_file_t>(
      service->origin, TextOrEmpty(name).substr(0, kLongestName), size, sink, user));
}

int vlnk_log_file_log(vlnk_log_file_t* file, uint32_t sid, uint32_t level, const char* tag,
                      const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string message = base::FormatArguments(format, arguments);
  va_end(arguments);
  const auto known = static_cast<RunLog::Level>(std::min<uint32_t>(level, RunLog::kCritical));
  return RunWithLogFile(file, [&](RunLog& log, LogService&) {
    return log.Write(sid, known, TextOrEmpty(tag), message);
  });
}

int vlnk_log_file_post(vlnk_log_file_t* file) {
  return RunWithLogFile(file, [](RunLog& log, LogService& service) {
    return service.uploads.QueueLogFile(log.text()) ? RunLog::Result::kDone : RunLog::Result::kFull;
  });
}

int vlnk_log_file_clean_buffer(vlnk_log_file_t* file) {
  return RunWithLogFile(file, [](RunLog& log, LogService&) { return log.Clear(); });
}

int vlnk_log_file_lock_buffer(vlnk_log_file_t* file, const char** text, uint64_t* length) {
  if (text) *text = nullptr;
  if (length) *length = 0;
  return RunWithLogFile(file, [&](RunLog& log, LogService&) {
    const std::string* lockedText = log.LockAndGetText();
    if (!lockedText) return RunLog::Result::kBusy;
    if (text) *text = lockedText->c_str();
    if (length) *length = lockedText->size();
    return RunLog::Result::kDone;
  });
}

int vlnk_log_file_unlock_buffer(vlnk_log_file_t* file) {
  return RunWithLogFile(file, [](RunLog& log, LogService&) {
    log.Unlock();
    return RunLog::Result::kDone;
  });
}

int vlnk_log_file_close(vlnk_log_file_t* file) {
  return RunWithLogFile(file, [&](RunLog& log, LogService& service) {
    if (!log.LockAndGetText()) return RunLog::Result::kBusy;
    service.files.Remove(file);
    log.StopCallingSink();
    return RunLog::Result::kDone;
  });
}
