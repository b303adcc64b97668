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
  uint16_t sequence;
  uint32_t number;
  std::span<const uint8_t> data;
  bool acknowledges = false;
};

class ReliableQueue {
 public:
  static constexpr size_t kLongestMessage = 1384;
  static constexpr size_t kMostWaiting = 20;

  struct Waiting {
    uint32_t number;
    std::vector<uint8_t> data;
  };
  // A received message that can't be delivered yet, because an earlier one is missing.
  struct Early {
    std::vector<uint8_t> data;
    uint16_t sequence;
  };

  // Adds a message to send. Returns false if the queue is full.
  bool Add(std::span<const uint8_t> data);
  void OnAcknowledged(uint32_t number);
  // Returns the messages to send. Dropped messages are among them, but are empty.
  const std::deque<Waiting>& waiting() const { return waiting_; }
  bool IsEmpty() const { return CountKept() == 0; }

  // BeginDropMessages announces that all messages will be dropped, and EndDropMessages drops them.
  // Don't add messages in between.
  void BeginDrop() { isDropping_ = true; }
  bool isDropping() const { return isDropping_; }
  void EndDrop();

  // Handles a received message, and returns whether to acknowledge it. Adds all messages that can
  // now be delivered to inOrder. Set hasSpace to false if the receiver can't store any more
  // messages.
  bool Receive(uint32_t number, std::span<const uint8_t> data, uint16_t sequence, bool hasRoom,
               std::vector<Early>& inOrder);

 private:
  size_t CountKept() const;

  std::deque<Waiting> waiting_;
  uint32_t next_ = 0;
  bool isDropping_ = false;
  uint32_t firstKept_ = 0;  // messages with lower numbers were dropped
  std::map<uint32_t, Early> early_;
  uint32_t expected_ = 0;
};

}  // namespace uidl
