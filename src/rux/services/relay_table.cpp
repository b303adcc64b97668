#include "rux/services/relay_table.h"

#include <string>

#include "rux/kit.h"

namespace rux {

void RelayTable::Register(uint32_t key, const std::shared_ptr<UdpSocket>& socket,
                          const sockaddr_in& from, Time now) {
  constexpr size_t kMostPairs = 100'000;  // so that unknown clients can't use up the memory
  const std::lock_guard lock(mutex_);
  const End end{socket, from};
  const auto found = pairs_.find(key);
  if (found == pairs_.end()) {
    // If the table is full, the oldest pair is removed. Pairs with only one client are removed
    // first, so that a client that registers with many keys doesn't displace pairs that are in use.
    if (pairs_.size() >= kMostPairs) ForgetFirst(alone_.empty() ? joined_ : alone_);
    pairs_[key] = {
        .first = end, .second = {}, .lastUse = now, .place = alone_.insert(alone_.end(), key)};
    return;
  }
  Pair& pair = found->second;
  if (pair.first.Is(from)) return;  // a repeated registration doesn't extend the pair's lifetime
  Keys& before = KeysLike(pair);
  const bool isThird = pair.second && !pair.second->Is(from);
  if (isThird && rules_.thirdEndResetsPair) {
    pair.first = end;
    pair.second.reset();
  } else {
    pair.second = end;
  }
  Use(pair, before, now);
}

void RelayTable::Use(Pair& pair, Keys& before, Time now) {
  Keys& keys = KeysLike(pair);
  keys.splice(keys.end(), before, pair.place);
  pair.lastUse = now;
}

void RelayTable::ForgetFirst(Keys& keys) {
  pairs_.erase(keys.front());
  keys.pop_front();
}

void RelayTable::PassOn(uint32_t key, std::string_view datagram, const sockaddr_in& from,
                        Time now) {
  const std::lock_guard lock(mutex_);
  const auto found = pairs_.find(key);
  if (found == pairs_.end()) return;
  Pair& pair = found->second;
  const bool isFromFirst = pair.first.Is(from);
  if (!isFromFirst && !(pair.second && pair.second->Is(from))) return;
  Use(pair, KeysLike(pair), now);
  if (!pair.second) return;  // the second client hasn't registered yet
  std::string forwarded(datagram);
  MarkForwarded(forwarded, rules_.version);
  const End& to = isFromFirst ? *pair.second : pair.first;
  to.socket->Send(forwarded, to.address);
}

void RelayTable::ForgetOld(Time now) {
  const std::lock_guard lock(mutex_);
  for (Keys* keys : {&alone_, &joined_}) {
    while (!keys->empty() && now - pairs_[keys->front()].lastUse > rules_.relayLife) {
      if (rules_.version == Version::kOne) {
        Log(rules_.version, "remove %d stream\n", static_cast<int>(keys->front()));
      }
      ForgetFirst(*keys);
    }
  }
}

bool RelayTable::HasWork() {
  const std::lock_guard lock(mutex_);
  return !pairs_.empty();
}

}  // namespace rux
