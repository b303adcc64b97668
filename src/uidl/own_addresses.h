// How this side looks from outside: the addresses that its router gives it.
#pragma once

#include <array>
#include <memory>
#include <mutex>

#include "base/clock.h"
#include "uidl/wire/message.h"

namespace uidl {

// Kinds of routers, as they travel.
enum Router : uint8_t {
  kUnknownRouter = 0,
  kBlocksDatagrams = 1,
  kKeepsPort = 2,
  kChangesPort = 3,
  kOnlyTcp = 10,
};

// Any thread may call.
class OwnAddresses {
 public:
  // What one more server sees.
  void Add(const sockaddr_in& seen);
  void SetBlocked() { SetRouter(kBlocksDatagrams); }
  void SetRouter(Router router);
  void Forget();
  // A server that has seen this side elsewhere sees it there now.
  void MoveTo(const sockaddr_in& seen);
  // For as long as somebody holds this, nothing is forgotten. Who comes first begins anew if the
  // last time is a while ago.
  std::shared_ptr<void> Use();

  Router router() const;
  // Eight addresses, and a word for each.
  void Write(Message& message, size_t addressesAt, size_t wordsAt) const;

 private:
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  Router router_ = kUnknownRouter;
  uint16_t lastPort_ = 0;
  std::array<sockaddr_in, 8> addresses_{};  // the newest first
  std::array<uint32_t, 8> words_{};         // 1: the port there has changed
  base::Clock::time_point forgotten_;
  std::weak_ptr<void> users_;
};

}  // namespace uidl
