// The received messages of a channel that the application hasn't read yet.
#pragma once

#include <cstdint>
#include <optional>
#include <queue>
#include <span>
#include <vector>

namespace uidl {

class ChannelInbox {
 public:
  struct ReceivedMessage {
    std::vector<uint8_t> data;
    uint16_t sequenceNumber;
    bool followsLoss;  // messages before this one were lost
  };

  // Adds a message, or drops it if the inbox is full.
  void AddMessage(std::span<const uint8_t> data, uint16_t sequenceNumber);
  // Reliable messages must not be dropped. Check HasSpaceForReliable before each
  // AddReliableMessage.
  bool HasSpaceForReliable() const;
  void AddReliableMessage(std::span<const uint8_t> data, uint16_t sequenceNumber);
  std::optional<ReceivedMessage> TakeNextMessage();

 private:
  std::queue<ReceivedMessage> messages_;
  size_t bytes_ = 0;
  uint16_t expectedSequence_ = 0;
};

}  // namespace uidl
