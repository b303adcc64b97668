#include "base/log.h"

#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "base/text_format.h"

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
  va_list arguments;
  va_start(arguments, format);
  std::string line = prefix_() + FormatList(format, arguments);
  va_end(arguments);
  if (line.empty() || line.back() != '\n') line += '\n';
  fwrite(line.data(), 1, line.size(), stdout);
}

}  // namespace base
