#include "base/log.h"

#include <poll.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <mutex>

#include "base/clock.h"
#include "base/never_destroyed_singleton.h"
#include "base/text_format.h"

namespace base {
namespace {

// Returns the time, the process id and the thread id: "03-07 14:05:09.042 [1200:1201]  ".
std::string PluginLogPrefix(int) {
  return GetTimeForLog().substr(5) + " [" + GetThreadIdForLog() + "]  ";
}

// Returns a prefix with the name "RUV2OV": "03-07 14:05:09.042 [RUV2OV 1200:1201]  ".
std::string DeviceLogPrefix(int) {
  return GetTimeForLog().substr(5) + " [RUV2OV " + GetThreadIdForLog() + "]  ";
}

struct Console {
  std::mutex mutex;  // locked while a line is written
};
std::atomic<int> consoleThreshold = kLogTrace;

}  // namespace

constinit Log pluginLog{PluginLogPrefix};
constinit Log deviceLog{DeviceLogPrefix};

std::string GetTimeForLog() {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char text[32];
  strftime(text, sizeof text, "%F %T", &local);
  return Format("%s.%03d", text, static_cast<int>(now.tv_usec / 1000));
}

std::string GetThreadIdForLog() {
  return Format("%d:%ld", getpid(), syscall(SYS_gettid));
}

bool IsFirstLogThisSecond(std::atomic<uint32_t>& lastLogSecond) {
  const uint32_t second = clock_ms() / 1000;
  return lastLogSecond.exchange(second) != second;
}

void SetConsoleLogLevel(int level) {
  consoleThreshold = level;
}

void WriteToConsole(int level, std::string_view line) {
  if (std::max<int>(level, kLogStart) > consoleThreshold) return;
  const std::lock_guard lock(NeverDestroyedSingleton<Console>().mutex);
  while (!line.empty()) {
    pollfd console{STDERR_FILENO, POLLOUT, 0};
    if (poll(&console, 1, 0) != 1 || console.revents != POLLOUT) return;
    // When poll reports a pipe as writable, writing up to PIPE_BUF bytes doesn't block.
    const ssize_t written =
        write(STDERR_FILENO, line.data(), std::min<size_t>(line.size(), PIPE_BUF));
    if (written <= 0) return;
    line.remove_prefix(written);
  }
}

struct Log::File {
  std::mutex mutex;
  // Guarded by mutex:
  std::string path;
  size_t maxSize = 0;
  size_t written = 0;
  FILE* stream = nullptr;  // null if no file is open

  bool Open() {
    if (stream) fclose(stream);
    stream = path.empty() ? nullptr : fopen(path.c_str(), "we");
    written = 0;
    return stream || path.empty();
  }
};

bool Log::SetLogFile(const std::string& path, size_t maxSize) {
  if (!file_) {
    File* none = nullptr;
    const auto file = new File;  // never deleted, because threads can write until the process exits
    if (!file_.compare_exchange_strong(none, file)) delete file;
  }
  File& file = *file_;
  const std::lock_guard lock(file.mutex);
  file.path = path;
  file.maxSize = maxSize;
  return file.Open();
}

bool Log::WriteToFile(const std::string& line) {
  File* file = file_;
  if (!file) return false;
  const std::lock_guard lock(file->mutex);
  if (file->stream && file->written > file->maxSize) file->Open();
  if (!file->stream) return false;
  file->written += fwrite(line.data(), 1, line.size(), file->stream);
  fflush(file->stream);
  return true;
}

void Log::operator()(int level, const char* format, ...) {
  if (!IsLevelEnabled(level)) return;
  va_list arguments;
  va_start(arguments, format);
  std::string line = prefix_(level) + FormatArguments(format, arguments);
  va_end(arguments);
  if (line.empty() || line.back() != '\n') line += '\n';
  if (!WriteToFile(line)) WriteToConsole(level, line);
}

}  // namespace base
