// The way to a device: everything that looks for it and opens roads.
#pragma once

#include <optional>

#include "uidl/connect.h"
#include "uidl/connect/lan_search.h"
#include "uidl/connect/port_search.h"
#include "uidl/connect/rendezvous.h"
#include "uidl/connect/tcp_relay.h"

namespace uidl {

// The id as devices have it; "" for a text that is none.
std::string ReadUid(const std::string& text);

// Goes on for as long as its session is held, since a better road may follow.
class Connecting {
 public:
  Connecting(const std::shared_ptr<Kit>& kit, const std::string& uid, const Limits& limits,
             std::shared_ptr<void> slot);
  ~Connecting();  // closes the session

  // 0 once there is a road, or why there is none.
  int Run(const std::atomic<bool>& stop);
  const std::shared_ptr<Link>& link() const { return link_; }

 private:
  int FindRoad(const std::atomic<bool>& stop);

  const std::shared_ptr<Kit> kit_;
  const Limits limits_;
  const std::shared_ptr<const Masters> masters_;
  const std::shared_ptr<Link> link_;
  std::optional<TcpRelay> tcp_;
  PortSearch ports_;
  Joined<LanSearch> lan_;
  Joined<Rendezvous> servers_;
};

}  // namespace uidl
