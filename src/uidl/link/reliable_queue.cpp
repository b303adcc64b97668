#include "uidl/link/reliable_queue.h"

#include <algorithm>
#include <utility>

namespace uidl {

size_t ReliableQueue::CountKept() const {
  return std::ranges::count_if(waiting_,
                               [&](const Waiting& one) { return one.number >= firstKept_; });
}

bool ReliableQueue::Add(std::span<const uint8_t> data) {
  constexpr size_t kMostWithDropped = 100;
  if (CountKept() >= kMostWaiting || waiting_.size() >= kMostWithDropped) return false;
  waiting_.push_back({next_++, {data.begin(), data.end()}});
  return true;
}

void ReliableQueue::OnAcknowledged(uint32_t number) {
  std::erase_if(waiting_, [&](const Waiting& one) { return one.number == number; });
}

// Dropped messages are still sent, but without data. The peer delivers messages by their numbers,
// and would wait forever for a missing number.
void ReliableQueue::EndDrop() {
  if (!std::exchange(isDropping_, false)) return;
  for (Waiting& one : waiting_) one.data.clear();
  firstKept_ = next_;
}

bool ReliableQueue::Receive(uint32_t number, std::span<const uint8_t> data, uint16_t sequence,
                            bool hasRoom, std::vector<Early>& inOrder) {
  constexpr size_t kMostEarly = 21;
  if (number < expected_ || early_.contains(number)) return true;
  if (number == expected_ ? !hasRoom : early_.size() >= kMostEarly) return false;
  early_.insert({number, {{data.begin(), data.end()}, sequence}});
  for (auto next = early_.find(expected_); next != early_.end(); next = early_.find(expected_)) {
    inOrder.push_back(std::move(next->second));
    early_.erase(next);
    ++expected_;
  }
  return true;
}

}  // namespace uidl
