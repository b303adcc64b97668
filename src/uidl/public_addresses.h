// This machine's public addresses, as servers on the internet see them, and the type of its router.
#pragma once

#include <array>
#include <memory>
#include <mutex>

#include "base/clock.h"
#include "uidl/wire/message.h"

namespace uidl {

// The types of routers, with the numbers that they have in messages.
enum RouterType : uint8_t {
  kUnknownRouter = 0,
  kBlocksDatagrams = 1,  // lets no UDP packets through
  kKeepsPort = 2,        // uses the same public port for all destinations
  kChangesPort = 3,      // uses another public port for each destination
  kOnlyTcp = 10,         // the device behind this router can be reached only over TCP
};

// All functions are thread-safe.
class PublicAddresses {
 public:
  // Adds the address that a server has seen, and derives the router's type from its port.
  void AddAddress(const sockaddr_in& publicAddress);
  void SetDatagramsBlocked() { SetRouterType(kBlocksDatagrams); }
  void SetRouterType(RouterType routerType);
  void Clear();
  // Clears the list if the IP address isn't in it, because this machine must then be in another
  // network. Called when a server sees this machine at another IP address than before.
  void ClearIfNetworkChanged(const sockaddr_in& publicAddress);
  // Clears the list if it is older than 25 seconds and not in use. Connects that run at the same
  // time share the list: it is in use until they have released all returned references.
  std::shared_ptr<void> StartUsing();

  RouterType routerType() const;
  // Writes the eight newest addresses and their eight flags (u32) into a message.
  void WriteTo(Message& message, size_t addressesOffset, size_t flagsOffset) const;

 private:
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  RouterType routerType_ = kUnknownRouter;
  uint16_t lastPort_ = 0;
  std::array<sockaddr_in, 8> addresses_{};     // the newest first
  std::array<uint32_t, 8> portChangeFlags_{};  // 1 if the port of this address has changed
  base::Clock::time_point clearedAt_;
  std::weak_ptr<void> useToken_;
};

}  // namespace uidl
