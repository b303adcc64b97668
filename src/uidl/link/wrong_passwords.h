// Slows down hosts that try many passwords. After five different wrong log-ins from a host, its
// next log-in is checked only after a pause of one second.
#pragma once

#include <netinet/in.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <string>

#include "base/clock.h"

namespace uidl {

// Counts the wrong log-ins of each host. Repeating the same wrong log-in counts only once, because
// a client may use an outdated password in several windows. All functions are thread-safe.
class WrongPasswords {
 public:
  using Time = base::Clock::time_point;

  // Returns whether a log-in from this host may be checked now.
  bool MayTryLogin(const sockaddr_in& host, const std::string& login, Time now) const {
    constexpr int kFreeAttempts = 5;
    const std::lock_guard lock(mutex_);
    const auto found = hosts_.find(host.sin_addr.s_addr);
    return found == hosts_.end() || found->second.refusedLogins.size() < kFreeAttempts ||
           now - found->second.last >= kRetryPause ||
           found->second.refusedLogins.contains(HashOf(login));
  }

  // Returns whether the same log-in was refused on this channel within the last second. Older
  // refusals don't count, because the password may have been changed since.
  bool WasLoginJustRefused(const sockaddr_in& host, const std::string& login, uint8_t channel,
                           Time now) const {
    const std::lock_guard lock(mutex_);
    const auto found = hosts_.find(host.sin_addr.s_addr);
    if (found == hosts_.end()) return false;
    const auto refused = found->second.refusedLogins.find(HashOf(login));
    return refused != found->second.refusedLogins.end() && refused->second.channel == channel &&
           now - refused->second.time < kRetryPause;
  }

  void AddWrongLogin(const sockaddr_in& host, const std::string& login, uint8_t channel, Time now) {
    constexpr std::chrono::minutes kForgetAfter{1};
    constexpr size_t kMaxHosts = 1000;
    constexpr size_t kMaxLogins = 64;
    const std::lock_guard lock(mutex_);
    Host& wrong = hosts_[host.sin_addr.s_addr];
    if (now - wrong.last >= kForgetAfter) wrong.refusedLogins.clear();
    const Refusal refusal{now, channel};
    if (wrong.refusedLogins.insert_or_assign(HashOf(login), refusal).second) wrong.last = now;
    if (wrong.refusedLogins.size() > kMaxLogins) {
      wrong.refusedLogins.erase(std::ranges::min_element(
          wrong.refusedLogins, {}, [](const auto& one) { return one.second.time; }));
    }
    if (hosts_.size() <= kMaxHosts) return;
    hosts_.erase(
        std::ranges::min_element(hosts_, {}, [](const auto& one) { return one.second.last; }));
  }

 private:
  struct Refusal {
    Time time;
    uint8_t channel;
  };
  struct Host {
    // The last refusal of each log-in. The key is the log-in's hash.
    std::map<size_t, Refusal> refusedLogins;
    Time last;  // when a log-in was last added to refusedLogins
  };

  static constexpr std::chrono::seconds kRetryPause{1};

  static size_t HashOf(const std::string& login) { return std::hash<std::string>()(login); }

  mutable std::mutex mutex_;
  std::map<in_addr_t, Host> hosts_;  // guarded by mutex_
};

}  // namespace uidl
