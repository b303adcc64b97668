#include "rux/services/relay_table.h"

#include <string>

#include "rux/library.h"

namespace rux {

void RelayTable::RegisterClient(uint32_t key, const std::shared_ptr<UdpSocket>& socket,
                                const sockaddr_in& from, Time now) {
  constexpr size_t kMaxPairs = 100'000;  // so that unknown clients can't use up the memory
  const std::lock_guard lock(mutex_);
  const Client client{socket, from};
  const auto found = pairs_.find(key);
  if (found == pairs_.end()) {
    // If the table is full, remove the oldest pair. Choose a pair with only one client if possible.
    // Otherwise a client could register with many keys and displace the pairs that are in use.
    if (pairs_.size() >= kMaxPairs)
      RemoveOldestPair(incompleteKeys_.empty() ? completeKeys_ : incompleteKeys_);
    pairs_[key] = {.first = client,
                   .second = {},
                   .lastActivity = now,
                   .keyPosition = incompleteKeys_.insert(incompleteKeys_.end(), key)};
    return;
  }
  Pair& pair = found->second;
  // A repeated registration doesn't extend the pair's lifetime.
  if (pair.first.HasAddress(from)) return;
  KeyList& previousList = GetKeyList(pair);
  const bool isThirdClient = pair.second && !pair.second->HasAddress(from);
  if (isThirdClient && rules_.thirdPeerResetsPair) {
    pair.first = client;
    pair.second.reset();
  } else {
    pair.second = client;
  }
  UpdateLastActivity(pair, previousList, now);
}

void RelayTable::UpdateLastActivity(Pair& pair, KeyList& currentKeyList, Time now) {
  KeyList& keys = GetKeyList(pair);
  keys.splice(keys.end(), currentKeyList, pair.keyPosition);
  pair.lastActivity = now;
}

void RelayTable::RemoveOldestPair(KeyList& keys) {
  pairs_.erase(keys.front());
  keys.pop_front();
}

void RelayTable::ForwardDatagram(uint32_t key, std::string_view datagram, const sockaddr_in& from,
                                 Time now) {
  const std::lock_guard lock(mutex_);
  const auto found = pairs_.find(key);
  if (found == pairs_.end()) return;
  Pair& pair = found->second;
  const bool isFromFirst = pair.first.HasAddress(from);
  if (!isFromFirst && !(pair.second && pair.second->HasAddress(from))) return;
  UpdateLastActivity(pair, GetKeyList(pair), now);
  if (!pair.second) return;  // the second client hasn't registered yet
  std::string forwarded(datagram);
  MarkAsForwarded(forwarded, rules_.version);
  const Client& receiver = isFromFirst ? *pair.second : pair.first;
  receiver.socket->Send(forwarded, receiver.address);
}

void RelayTable::RemoveExpiredPairs(Time now) {
  const std::lock_guard lock(mutex_);
  for (KeyList* keys : {&incompleteKeys_, &completeKeys_}) {
    while (!keys->empty() && now - pairs_[keys->front()].lastActivity > rules_.relayPairTimeout) {
      if (rules_.version == Version::kOne) {
        Log(rules_.version, "remove %d stream\n", static_cast<int>(keys->front()));
      }
      RemoveOldestPair(*keys);
    }
  }
}

bool RelayTable::HasPairs() {
  const std::lock_guard lock(mutex_);
  return !pairs_.empty();
}

}  // namespace rux
