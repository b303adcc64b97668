#include "p2p_link/log.h"

#include <sys/time.h>

#include <cstdio>
#include <ctime>

namespace p2p_link {
namespace {

std::string Prefix() {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char day[32];
  strftime(day, sizeof day, "%F %T", &local);
  char prefix[64];
  snprintf(prefix, sizeof prefix, "%s.%03d | VLNKC  | ", day, static_cast<int>(now.tv_usec / 1000));
  return prefix;
}

}  // namespace

constinit base::Log vlnkLog{Prefix};

}  // namespace p2p_link
