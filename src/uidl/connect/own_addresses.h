// How this side looks from outside: the addresses that its router gives it.
#pragma once

#include <array>

#include "uidl/link/link.h"

namespace uidl {

class OwnAddresses {
 public:
  // What one more server sees.
  void Add(const sockaddr_in& seen);
  void SetBlocked() { router_ = kBlocksDatagrams; }

  Router router() const { return router_; }
  // Eight addresses, and a word for each.
  void Write(Message& message, size_t addressesAt, size_t wordsAt) const;

 private:
  Router router_ = kUnknownRouter;
  uint16_t lastPort_ = 0;
  std::array<sockaddr_in, 8> addresses_{};  // the newest first
  std::array<uint32_t, 8> words_{};         // 1: the port there has changed
};

}  // namespace uidl
