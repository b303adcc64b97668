// This machine's public addresses, as servers on the internet see them, and the type of its router.
#pragma once

#include <array>
#include <memory>
#include <mutex>

#include "base/clock.h"
#include "uidl/wire/message.h"

namespace uidl {

// The types of routers, with the numbers that they have in messages.
enum Router : uint8_t {
  kUnknownRouter = 0,
  kBlocksDatagrams = 1,  // lets no UDP packets through
  kKeepsPort = 2,        // uses the same public port for all destinations
  kChangesPort = 3,      // uses another public port for each destination
  kOnlyTcp = 10,         // the device behind this router can be reached only over TCP
};

// All functions are thread-safe.
class OwnAddresses {
 public:
  // Adds the address that a server has seen, and derives the router's type from its port.
  void Add(const sockaddr_in& seen);
  void SetBlocked() { SetRouter(kBlocksDatagrams); }
  void SetRouter(Router router);
  void Forget();
  // Clears the list if the IP address isn't in it, because this machine must then be in another
  // network. Called when a server sees this machine at another IP address than before.
  void MoveTo(const sockaddr_in& seen);
  // Clears the list if it is older than 25 seconds and not in use. Connects that run at the same
  // time share the list: it is in use until they have released all returned references.
  std::shared_ptr<void> Use();

  Router router() const;
  // Writes the eight newest addresses and their eight flags (u32) into a message.
  void Write(Message& message, size_t addressesAt, size_t wordsAt) const;

 private:
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  Router router_ = kUnknownRouter;
  uint16_t lastPort_ = 0;
  std::array<sockaddr_in, 8> addresses_{};  // the newest first
  std::array<uint32_t, 8> words_{};         // 1 if the port of this address has changed
  base::Clock::time_point forgotten_;
  std::weak_ptr<void> users_;
};

}  // namespace uidl
