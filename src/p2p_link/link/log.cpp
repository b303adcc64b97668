#include "p2p_link/link/log.h"

#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <ctime>

#include "base/text_format.h"

namespace p2p_link {
namespace {

std::string LogPrefix() {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  localtime_r(&now.tv_sec, &local);
  return base::Format("%04d-%02d-%02d %02d:%02d:%02d.%03d | %d:%ld | VURUD |  ",
                      local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour,
                      local.tm_min, local.tm_sec, static_cast<int>(now.tv_usec / 1000), getpid(),
                      syscall(SYS_gettid));
}

}  // namespace

constinit base::Log linkLog{LogPrefix};

}  // namespace p2p_link
