// Makes an endpoint the relay of others: joins the two that register under one key, and passes on
// what either sends to the other.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "rux/core/rules.h"
#include "rux/endpoint/udp_socket.h"

namespace rux {

// Any thread may call it, and readers do all at once.
class RelayTable {
 public:
  explicit RelayTable(Version version) : rules_(RulesOf(version)) {}

  void Register(uint32_t key, const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                Time now);
  void PassOn(uint32_t key, std::string_view datagram, const sockaddr_in& from, Time now);
  void ForgetOld(Time now);
  bool HasWork();  // that may have to be forgotten

 private:
  // An end is reached through the socket at which it has registered.
  struct End {
    std::shared_ptr<UdpSocket> socket;
    sockaddr_in address{};

    bool Is(const sockaddr_in& other) const { return base::IsSameAddress(address, other); }
  };
  using Keys = std::list<uint32_t>;
  struct Pair {
    End first;
    std::optional<End> second;
    Time lastUse;
    Keys::iterator place;  // among those like it
  };

  // With mutex_ held:
  Keys& KeysLike(const Pair& pair) { return pair.second ? joined_ : alone_; }
  void Use(Pair& pair, Keys& before, Time now);
  void ForgetFirst(Keys& keys);

  const Rules& rules_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<uint32_t, Pair> pairs_;
  Keys alone_, joined_;  // pairs without and with a second end, by their last use
};

}  // namespace rux
