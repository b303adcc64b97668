#include "uidl/public_addresses.h"

#include <algorithm>

namespace uidl {

void PublicAddresses::SetRouterType(RouterType routerType) {
  const std::lock_guard lock(mutex_);
  routerType_ = routerType;
}

void PublicAddresses::Clear() {
  const std::lock_guard lock(mutex_);
  routerType_ = kUnknownRouter;
  lastPort_ = 0;
  addresses_ = {};
  portChangeFlags_ = {};
  clearedAt_ = base::Clock::now();
}

// When the network has changed, every server reports the new address. Only the first report clears
// the list. The caller then adds the new address, so that later reports find it in the list.
void PublicAddresses::ClearIfNetworkChanged(const sockaddr_in& publicAddress) {
  {
    const std::lock_guard lock(mutex_);
    const auto isThere = [&](const sockaddr_in& one) {
      return one.sin_addr.s_addr == publicAddress.sin_addr.s_addr;
    };
    if (publicAddress.sin_port == 0 || std::ranges::any_of(addresses_, isThere)) return;
  }
  Clear();
}

std::shared_ptr<void> PublicAddresses::StartUsingAddresses() {
  constexpr std::chrono::seconds kMaxAge{25};
  std::unique_lock lock(mutex_);
  std::shared_ptr<void> useToken = useToken_.lock();
  if (useToken) return useToken;
  useToken_ = useToken = std::make_shared<int>();
  const bool isOld = base::Clock::now() - clearedAt_ >= kMaxAge;
  lock.unlock();
  if (isOld) Clear();
  return useToken;
}

RouterType PublicAddresses::routerType() const {
  const std::lock_guard lock(mutex_);
  return routerType_;
}

void PublicAddresses::AddAddress(const sockaddr_in& publicAddress) {
  const std::lock_guard lock(mutex_);
  if (publicAddress.sin_port == 0) return;
  const auto isSameHost = [&](const sockaddr_in& one) {
    return one.sin_port != 0 && one.sin_addr.s_addr == publicAddress.sin_addr.s_addr;
  };
  if (lastPort_ != 0) {
    const bool keepsPort = publicAddress.sin_port == lastPort_ && isSameHost(addresses_[0]);
    if (!keepsPort) routerType_ = kChangesPort;
    if (keepsPort && routerType_ == kUnknownRouter) routerType_ = kKeepsPort;
  }
  lastPort_ = publicAddress.sin_port;

  const auto known = std::ranges::find_if(addresses_, [&](const sockaddr_in& one) {
    return isSameHost(one) &&
           (routerType_ == kChangesPort || one.sin_port == publicAddress.sin_port);
  });
  if (known == addresses_.end()) {
    std::shift_right(addresses_.begin(), addresses_.end(), 1);
    addresses_[0] = publicAddress;
  } else if (known->sin_port != publicAddress.sin_port) {
    *known = publicAddress;
    portChangeFlags_[known - addresses_.begin()] |= 1;
  }
}

void PublicAddresses::WriteAddressesTo(Message& message, size_t addressesOffset,
                                       size_t flagsOffset) const {
  const std::lock_guard lock(mutex_);
  const auto end = std::ranges::find(addresses_, 0, &sockaddr_in::sin_port);
  message.SetAddresses(addressesOffset, std::span(addresses_.begin(), end));
  for (size_t i = 0; i < portChangeFlags_.size(); ++i)
    message.SetNumber32(flagsOffset + 4 * i, portChangeFlags_[i]);
}

}  // namespace uidl
