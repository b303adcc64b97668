// The received messages of a channel that the application hasn't read yet.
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
    bool isBehindGap;  // messages before this one were lost
  };

  // Adds a message, or drops it if the inbox is full.
  void Add(std::span<const uint8_t> data, uint16_t sequence);
  // Reliable messages must not be dropped. Check HasSpaceForReliable before each
  // AddReliableMessage.
  bool HasRoomForReliable() const;
  void AddReliable(std::span<const uint8_t> data, uint16_t sequence);
  std::optional<Letter> Take();

 private:
  std::queue<Letter> letters_;
  size_t bytes_ = 0;
  uint16_t expected_ = 0;
};

}  // namespace uidl
