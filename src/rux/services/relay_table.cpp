#include "rux/services/relay_table.h"

#include <string>

#include "rux/kit.h"

namespace rux {

bool RelayTable::End::Is(const sockaddr_in& other) const {
  return address.sin_addr.s_addr == other.sin_addr.s_addr && address.sin_port == other.sin_port;
}

void RelayTable::Register(uint32_t key, const std::shared_ptr<UdpSocket>& socket,
                          const sockaddr_in& from, Time now) {
  constexpr size_t kMostPairs = 100'000;  // so that strangers can't use up the memory
  const std::lock_guard lock(mutex_);
  const End end{socket, from};
  const auto found = pairs_.find(key);
  if (found == pairs_.end()) {
    if (pairs_.size() < kMostPairs) pairs_[key] = {.first = end, .second = {}, .lastUse = now};
    return;
  }
  Pair& pair = found->second;
  if (pair.first.Is(from)) return;  // which doesn't keep the pair alive
  const bool isThird = pair.second && !pair.second->Is(from);
  if (isThird && rules_.thirdEndResetsPair) {
    pair = {.first = end, .second = {}, .lastUse = now};
  } else {
    pair.second = end;
    pair.lastUse = now;
  }
}

void RelayTable::PassOn(uint32_t key, std::string_view datagram, const sockaddr_in& from,
                        Time now) {
  const std::lock_guard lock(mutex_);
  const auto found = pairs_.find(key);
  if (found == pairs_.end()) return;
  Pair& pair = found->second;
  const bool isFromFirst = pair.first.Is(from);
  if (!isFromFirst && !(pair.second && pair.second->Is(from))) return;
  pair.lastUse = now;
  if (!pair.second) return;  // the other end is yet to come
  std::string forwarded(datagram);
  MarkForwarded(forwarded, rules_.version);
  const End& to = isFromFirst ? *pair.second : pair.first;
  to.socket->Send(forwarded, to.address);
}

void RelayTable::ForgetOld(Time now) {
  const std::lock_guard lock(mutex_);
  std::erase_if(pairs_, [&](const auto& entry) {
    if (now - entry.second.lastUse <= rules_.relayLife) return false;
    if (rules_.version == Version::kOne)
      Log(rules_.version, "remove %d stream\n", static_cast<int>(entry.first));
    return true;
  });
}

bool RelayTable::HasWork() {
  const std::lock_guard lock(mutex_);
  return !pairs_.empty();
}

void RelayTable::Clear() {
  const std::lock_guard lock(mutex_);
  pairs_.clear();
}

}  // namespace rux
