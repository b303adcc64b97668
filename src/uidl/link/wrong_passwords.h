// Who has sent wrong passwords has to wait before the next one is looked at.
#pragma once

#include <netinet/in.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "base/clock.h"

namespace uidl {

// Counted by host: a stranger holds up nobody else. Any thread may call.
class WrongPasswords {
 public:
  bool MayTry(const sockaddr_in& host, base::Clock::time_point now) const {
    constexpr int kFree = 5;
    constexpr std::chrono::seconds kPause{1};
    const std::lock_guard lock(mutex_);
    const auto found = hosts_.find(host.sin_addr.s_addr);
    return found == hosts_.end() || found->second.count < kFree ||
           now - found->second.last >= kPause;
  }

  void Add(const sockaddr_in& host, base::Clock::time_point now) {
    constexpr std::chrono::minutes kMemory{1};
    constexpr size_t kMostHosts = 1000;
    const std::lock_guard lock(mutex_);
    Wrong& wrong = hosts_[host.sin_addr.s_addr];
    if (now - wrong.last >= kMemory) wrong.count = 0;
    ++wrong.count;
    wrong.last = now;
    if (hosts_.size() <= kMostHosts) return;
    hosts_.erase(
        std::ranges::min_element(hosts_, {}, [](const auto& one) { return one.second.last; }));
  }

 private:
  struct Wrong {
    int count = 0;  // the last one a minute ago at most
    base::Clock::time_point last;
  };

  mutable std::mutex mutex_;
  std::map<in_addr_t, Wrong> hosts_;  // guarded by mutex_
};

}  // namespace uidl
