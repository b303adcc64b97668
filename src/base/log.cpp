#include "base/log.h"

#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <utility>

#include "base/text_format.h"

namespace base {
namespace {

std::string NoPrefix(int) {
  return {};
}

// "03-07 14:05:09.042 [RUV2OV 1200:1201]  "
std::string DeviceLogPrefix(int) {
  return LogTime().substr(5) + " [RUV2OV " + LogThread() + "]  ";
}

}  // namespace

constinit Log pluginLog{NoPrefix};
constinit Log deviceLog{DeviceLogPrefix};

std::string LogTime() {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char text[32];
  strftime(text, sizeof text, "%F %T", &local);
  return Format("%s.%03d", text, static_cast<int>(now.tv_usec / 1000));
}

std::string LogThread() {
  return Format("%d:%ld", getpid(), syscall(SYS_gettid));
}

struct Log::File {
  const std::string path;
  const size_t limit;

  std::mutex mutex;
  // Guarded by mutex:
  FILE* stream = nullptr;
  size_t written = 0;

  bool Open() {
    if (stream) fclose(stream);
    stream = fopen(path.c_str(), "we");
    written = 0;
    return stream != nullptr;
  }
  void Write(const std::string& line) {
    const std::lock_guard lock(mutex);
    if (stream && written > limit) Open();
    if (!stream) return;
    written += fwrite(line.data(), 1, line.size(), stream);
    fflush(stream);
  }
};

bool Log::SetFile(const std::string& path, size_t limit) {
  File* file = path.empty() ? nullptr : new File{path, limit};
  const bool isOpen = !file || file->Open();
  if (!isOpen) delete std::exchange(file, nullptr);
  // Threads may still write to the one before: it is closed, but not deleted.
  if (File* before = file_.exchange(file)) {
    const std::lock_guard lock(before->mutex);
    if (before->stream) fclose(std::exchange(before->stream, nullptr));
  }
  return isOpen;
}

void Log::operator()(int level, const char* format, ...) {
  if (!Writes(level)) return;
  va_list arguments;
  va_start(arguments, format);
  std::string line = prefix_(level) + FormatList(format, arguments);
  va_end(arguments);
  if (line.empty() || line.back() != '\n') line += '\n';
  if (File* file = file_) {
    file->Write(line);
  } else {
    fwrite(line.data(), 1, line.size(), stdout);
  }
}

}  // namespace base
