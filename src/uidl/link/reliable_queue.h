// Messages of a channel that are sent until they have arrived, and are delivered in their order.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <span>
#include <vector>

namespace uidl {

// One on its way to the other end, or the answer that it has arrived.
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
  struct Early {
    std::vector<uint8_t> data;
    uint16_t sequence;
  };

  // False when too many wait already.
  bool Add(std::span<const uint8_t> data);
  void OnAcknowledged(uint32_t number);
  // What is to be sent, also in place of messages that were dropped.
  const std::deque<Waiting>& waiting() const { return waiting_; }
  bool IsEmpty() const { return CountKept() == 0; }

  // From BeginDrop to EndDrop nothing should be added.
  void BeginDrop() { isDropping_ = true; }
  bool isDropping() const { return isDropping_; }
  void EndDrop();

  // Takes a message that has come. It is to be acknowledged when this answers true. What is next in
  // order then is added to the list, if there is room for it.
  bool Receive(uint32_t number, std::span<const uint8_t> data, uint16_t sequence, bool hasRoom,
               std::vector<Early>& inOrder);

 private:
  size_t CountKept() const;

  std::deque<Waiting> waiting_;
  uint32_t next_ = 0;
  bool isDropping_ = false;
  uint32_t firstKept_ = 0;  // those before it were dropped
  std::map<uint32_t, Early> early_;
  uint32_t expected_ = 0;
};

}  // namespace uidl
