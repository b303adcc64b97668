// The reliable messages of a channel. Each message is repeated until the peer has acknowledged it,
// and the receiver delivers them in their order.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <span>
#include <vector>

namespace uidl {

// A reliable message, or the acknowledgement of one, as it is sent and received.
struct ReliableMessage {
  uint8_t channel;
  uint16_t sequenceNumber;
  uint32_t messageNumber;
  std::span<const uint8_t> data;
  bool isAcknowledgement = false;
};

class ReliableQueue {
 public:
  static constexpr size_t kMaxMessageSize = 1384;
  static constexpr size_t kMaxUnacknowledged = 20;

  struct UnacknowledgedMessage {
    uint32_t number;
    std::vector<uint8_t> data;
  };
  // A received message that can't be delivered yet, because an earlier one is missing.
  struct EarlyMessage {
    std::vector<uint8_t> data;
    uint16_t sequenceNumber;
  };

  // Adds a message to send. Returns false if the queue is full.
  bool AddMessage(std::span<const uint8_t> data);
  void OnAcknowledged(uint32_t number);
  // Returns the messages to send. Dropped messages are among them, but are empty.
  const std::deque<UnacknowledgedMessage>& unacknowledged() const { return unacknowledged_; }
  bool IsEmpty() const { return CountNotDropped() == 0; }

  // BeginDropMessages announces that all messages will be dropped, and EndDropMessages drops them.
  // Don't add messages in between.
  void BeginDropMessages() { isDropping_ = true; }
  bool isDroppingMessages() const { return isDropping_; }
  void EndDropMessages();

  // Handles a received message, and returns whether to acknowledge it. Adds all messages that can
  // now be delivered to inOrder. Set hasSpace to false if the receiver can't store any more
  // messages.
  bool ReceiveMessage(uint32_t number, std::span<const uint8_t> data, uint16_t sequenceNumber,
                      bool hasSpace, std::vector<EarlyMessage>& inOrder);

 private:
  size_t CountNotDropped() const;

  std::deque<UnacknowledgedMessage> unacknowledged_;
  uint32_t nextNumber_ = 0;
  bool isDropping_ = false;
  uint32_t firstNotDropped_ = 0;  // messages with lower numbers were dropped
  std::map<uint32_t, EarlyMessage> earlyMessages_;
  uint32_t expectedNumber_ = 0;
};

}  // namespace uidl
