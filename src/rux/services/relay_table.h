// Makes an endpoint a relay. Two clients that register with the same key form a pair, and the relay
// forwards datagrams between them.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "rux/core/version_rules.h"
#include "rux/endpoint/udp_socket.h"

namespace rux {

// All functions can be called from any thread.
class RelayTable {
 public:
  explicit RelayTable(Version version) : rules_(GetVersionRules(version)) {}

  void RegisterClient(uint32_t key, const std::shared_ptr<UdpSocket>& socket,
                      const sockaddr_in& from, Time now);
  void ForwardDatagram(uint32_t key, std::string_view datagram, const sockaddr_in& from, Time now);
  // Removes the pairs that haven't been used for a while. Must be called regularly while HasPairs
  // returns true.
  void RemoveExpiredPairs(Time now);
  bool HasPairs();

 private:
  // A client of the relay. Datagrams are sent to the client through the socket that has received
  // its registration.
  struct Client {
    std::shared_ptr<UdpSocket> socket;
    sockaddr_in address{};

    bool HasAddress(const sockaddr_in& other) const { return base::IsSameAddress(address, other); }
  };
  using KeyList = std::list<uint32_t>;
  struct Pair {
    Client first;
    std::optional<Client> second;
    Time lastActivity;
    KeyList::iterator keyPosition;  // place of the key in incompleteKeys_ or completeKeys_
  };

  // These functions must be called with mutex_ locked:
  KeyList& GetKeyList(const Pair& pair) { return pair.second ? completeKeys_ : incompleteKeys_; }
  void UpdateLastActivity(Pair& pair, KeyList& currentKeyList, Time now);
  void RemoveOldestPair(KeyList& keys);

  const VersionRules& rules_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<uint32_t, Pair> pairs_;
  // The keys of all pairs, sorted by lastActivity. A pair is incomplete until a second client has
  // registered.
  KeyList incompleteKeys_, completeKeys_;
};

}  // namespace rux
