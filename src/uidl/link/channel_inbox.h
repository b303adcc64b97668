// Stores the received messages of a channel until the application reads them.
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
    bool followsLoss;  // one or more messages before this one were lost
  };

  // Adds a message, or drops it if the inbox is full.
  void AddMessage(std::span<const uint8_t> data, uint16_t sequenceNumber);
  // Returns whether a reliable message fits into the inbox. Call this function before each
  // AddReliableMessage, because reliable messages must not be dropped.
  bool HasSpaceForReliableMessage() const;
  void AddReliableMessage(std::span<const uint8_t> data, uint16_t sequenceNumber);
  std::optional<ReceivedMessage> TakeNextMessage();

 private:
  std::queue<ReceivedMessage> messages_;
  size_t bytes_ = 0;
  uint16_t expectedSequence_ = 0;
};

}  // namespace uidl
