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
