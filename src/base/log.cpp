#include "base/log.h"

#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <vector>

namespace base {
namespace {

std::string NoPrefix() {
  return {};
}

// "03-07 14:05:09.042 [RUV2OV 1200:1201]  "
std::string DeviceLogPrefix() {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char text[96];
  snprintf(text, sizeof text, "%02d-%02d %02d:%02d:%02d.%03d [RUV2OV %d:%d]  ", local.tm_mon + 1,
           local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
           static_cast<int>(now.tv_usec / 1000), getpid(), static_cast<int>(syscall(SYS_gettid)));
  return text;
}

}  // namespace

constinit Log pluginLog{NoPrefix};
constinit Log deviceLog{DeviceLogPrefix};

void Log::operator()(int level, const char* format, ...) {
  if (!Writes(level)) return;
  std::string line = prefix_();
  const size_t start = line.size();

  va_list arguments;
  va_start(arguments, format);
  va_list again;
  va_copy(again, arguments);
  const int length = vsnprintf(nullptr, 0, format, arguments);
  va_end(arguments);
  if (length > 0) {
    line.resize(start + length + 1);
    vsnprintf(line.data() + start, length + 1, format, again);
    line.pop_back();
  }
  va_end(again);

  if (line.empty() || line.back() != '\n') line += '\n';
  fwrite(line.data(), 1, line.size(), stdout);
}

}  // namespace base
