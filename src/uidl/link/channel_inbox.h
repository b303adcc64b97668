// What has come on a channel and waits to be read.
#pragma once

#include <cstdint>
#include <optional>
#include <queue>
#include <span>
#include <vector>

namespace uidl {

class Inbox {
 public:
  struct Letter {
    std::vector<uint8_t> data;
    uint16_t sequence;
    bool isBehindGap;  // others before it got lost
  };

  // What nobody reads is lost, as datagrams may be.
  void Add(std::span<const uint8_t> data, uint16_t sequence);
  // Reliable messages aren't lost: they are added only while there is room.
  bool HasRoomForReliable() const;
  void AddReliable(std::span<const uint8_t> data, uint16_t sequence);
  std::optional<Letter> Take();

 private:
  std::queue<Letter> letters_;
  size_t bytes_ = 0;
  uint16_t expected_ = 0;
};

}  // namespace uidl
