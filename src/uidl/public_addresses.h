// This machine's public addresses, as servers on the internet see them, and the type of its router.
#pragma once

#include <array>
#include <memory>
#include <mutex>

#include "base/clock.h"
#include "uidl/wire/message.h"

namespace uidl {

// How a router handles UDP packets. These numbers are also used in messages.
enum RouterType : uint8_t {
  kUnknownRouter = 0,
  kBlocksDatagrams = 1,  // blocks all UDP packets
  kKeepsPort = 2,        // uses the same public port for all destinations
  kChangesPort = 3,      // uses a different public port for each destination
  kOnlyTcp = 10,         // the device behind this router can be reached only over TCP
};

// The newest eight public addresses of this machine. All functions are thread-safe.
class PublicAddresses {
 public:
  // Adds a public address of this machine that a server has reported. Also updates the router's
  // type: it is kChangesPort if the port differs from the previously reported port.
  void AddAddress(const sockaddr_in& publicAddress);
  void SetDatagramsBlocked() { SetRouterType(kBlocksDatagrams); }
  void SetRouterType(RouterType routerType);
  void Clear();
  // Clears the list if it doesn't contain this IP address, because this machine has then changed to
  // another network. Call this when a server reports a different IP address than before.
  void ClearIfNetworkChanged(const sockaddr_in& publicAddress);
  // Call this when a connection attempt starts, and keep the returned pointer while the attempt
  // uses the list. Clears the list if it is older than 25 seconds and no other attempt uses it.
  std::shared_ptr<void> StartUsingAddresses();

  RouterType routerType() const;
  // Writes the addresses into a message, and for each address a u32 flag that is 1 if its port has
  // changed.
  void WriteAddressesTo(Message& message, size_t addressesOffset, size_t flagsOffset) const;

 private:
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  RouterType routerType_ = kUnknownRouter;
  uint16_t lastPort_ = 0;
  std::array<sockaddr_in, 8> addresses_{};  // newest first; port 0 marks unused elements
  // For each address in addresses_: 1 if its port has changed, otherwise 0.
  std::array<uint32_t, 8> portChangeFlags_{};
  base::Clock::time_point clearedAt_;
  std::weak_ptr<void> useToken_;
};

}  // namespace uidl
