// The reliable messages of a channel. Each message is sent again until the peer has acknowledged
// it. The receiver delivers the messages in the order in which they were written.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <span>
#include <vector>

namespace uidl {

// A reliable message or an acknowledgement, as it is sent over the network.
struct ReliableMessage {
  uint8_t channel;
  uint16_t sequenceNumber;  // changes each time the message is sent
  uint32_t messageNumber;   // stays the same when the message is sent again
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
  // A received message that can't be delivered yet, because a message with a lower number is
  // missing.
  struct EarlyMessage {
    std::vector<uint8_t> data;
    uint16_t sequenceNumber;
  };

  // Adds a message to send. Returns false if the queue is full.
  bool AddMessage(std::span<const uint8_t> data);
  void RemoveAcknowledgedMessage(uint32_t number);
  // Returns the messages that the peer hasn't acknowledged yet. Dropped messages are among them,
  // but without their data.
  const std::deque<UnacknowledgedMessage>& unacknowledgedMessages() const {
    return unacknowledged_;
  }
  bool IsEmpty() const { return CountNotDroppedMessages() == 0; }

  // These functions drop all messages in the queue, in two steps. No message may be added between
  // StartDroppingMessages and FinishDroppingMessages.
  void StartDroppingMessages() { isDropping_ = true; }
  bool isDroppingMessages() const { return isDropping_; }
  void FinishDroppingMessages();

  // Handles a received message, and returns whether to acknowledge it. Appends all messages that
  // can now be delivered to deliverableMessages. Set hasSpace to false if the receiver can't store
  // any more messages.
  bool ReceiveMessage(uint32_t number, std::span<const uint8_t> data, uint16_t sequenceNumber,
                      bool hasSpace, std::vector<EarlyMessage>& deliverableMessages);

 private:
  size_t CountNotDroppedMessages() const;

  std::deque<UnacknowledgedMessage> unacknowledged_;
  uint32_t nextNumber_ = 0;
  bool isDropping_ = false;
  uint32_t firstNotDropped_ = 0;  // all messages with lower numbers were dropped
  std::map<uint32_t, EarlyMessage> earlyMessages_;
  uint32_t expectedNumber_ = 0;
};

}  // namespace uidl
