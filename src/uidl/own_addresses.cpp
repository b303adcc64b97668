#include "uidl/own_addresses.h"

#include <algorithm>

namespace uidl {

void OwnAddresses::SetRouter(Router router) {
  const std::lock_guard lock(mutex_);
  router_ = router;
}

void OwnAddresses::Forget() {
  const std::lock_guard lock(mutex_);
  router_ = kUnknownRouter;
  lastPort_ = 0;
  addresses_ = {};
  words_ = {};
  forgotten_ = base::Clock::now();
}

// All servers report the same change. Only the first report clears the list: the caller then adds
// the new address, so that the other reports find it.
void OwnAddresses::MoveTo(const sockaddr_in& seen) {
  {
    const std::lock_guard lock(mutex_);
    const auto isThere = [&](const sockaddr_in& one) {
      return one.sin_addr.s_addr == seen.sin_addr.s_addr;
    };
    if (seen.sin_port == 0 || std::ranges::any_of(addresses_, isThere)) return;
  }
  Forget();
}

std::shared_ptr<void> OwnAddresses::Use() {
  constexpr std::chrono::seconds kGoodFor{25};
  std::unique_lock lock(mutex_);
  std::shared_ptr<void> users = users_.lock();
  if (users) return users;
  users_ = users = std::make_shared<int>();
  const bool isOld = base::Clock::now() - forgotten_ >= kGoodFor;
  lock.unlock();
  if (isOld) Forget();
  return users;
}

Router OwnAddresses::router() const {
  const std::lock_guard lock(mutex_);
  return router_;
}

void OwnAddresses::Add(const sockaddr_in& seen) {
  const std::lock_guard lock(mutex_);
  if (seen.sin_port == 0) return;
  const auto isSameHost = [&](const sockaddr_in& one) {
    return one.sin_port != 0 && one.sin_addr.s_addr == seen.sin_addr.s_addr;
  };
  if (lastPort_ != 0) {
    const bool keepsPort = seen.sin_port == lastPort_ && isSameHost(addresses_[0]);
    if (!keepsPort) router_ = kChangesPort;
    if (keepsPort && router_ == kUnknownRouter) router_ = kKeepsPort;
  }
  lastPort_ = seen.sin_port;

  const auto known = std::ranges::find_if(addresses_, [&](const sockaddr_in& one) {
    return isSameHost(one) && (router_ == kChangesPort || one.sin_port == seen.sin_port);
  });
  if (known == addresses_.end()) {
    std::shift_right(addresses_.begin(), addresses_.end(), 1);
    addresses_[0] = seen;
  } else if (known->sin_port != seen.sin_port) {
    *known = seen;
    words_[known - addresses_.begin()] |= 1;
  }
}

void OwnAddresses::Write(Message& message, size_t addressesAt, size_t wordsAt) const {
  const std::lock_guard lock(mutex_);
  const auto end = std::ranges::find(addresses_, 0, &sockaddr_in::sin_port);
  message.Set(addressesAt, std::span(addresses_.begin(), end));
  for (size_t i = 0; i < words_.size(); ++i) message.Set(wordsAt + 4 * i, words_[i]);
}

}  // namespace uidl
