/*
 * Numbers outgoing messages and keeps them until they are acknowledged, and puts incoming messages
 * back in order. The sending half and the receiving half share no fields, so neither affects the
 * other.
 */
#include "uidl/link/reliable_queue.h"

#include <algorithm>
#include <utility>

namespace uidl {

size_t ReliableQueue::CountNotDroppedMessages() const {
  return std::ranges::count_if(unacknowledged_, [&](const UnacknowledgedMessage& one) {
    return one.number >= firstNotDropped_;
  });
}

bool ReliableQueue::AddMessage(std::span<const uint8_t> data) {
  constexpr size_t kMaxWithDropped = 100;
  // Dropped messages don't count towards the first limit, but stay queued until they are
  // acknowledged, so the total is limited too.
  if (CountNotDroppedMessages() >= kMaxUnacknowledged || unacknowledged_.size() >= kMaxWithDropped)
    return false;
  unacknowledged_.push_back({nextNumber_++, {data.begin(), data.end()}});
  return true;
}

void ReliableQueue::RemoveAcknowledgedMessage(uint32_t number) {
  std::erase_if(unacknowledged_,
                [&](const UnacknowledgedMessage& one) { return one.number == number; });
}

// Dropped messages are still sent, but without data. The peer delivers messages in the order of
// their numbers, and would otherwise wait forever for the missing numbers.
void ReliableQueue::FinishDroppingMessages() {
  if (!std::exchange(isDropping_, false)) return;
  for (UnacknowledgedMessage& one : unacknowledged_) one.data.clear();
  firstNotDropped_ = nextNumber_;
}

bool ReliableQueue::ReceiveMessage(uint32_t number, std::span<const uint8_t> data,
                                   uint16_t sequenceNumber, bool hasSpace,
                                   std::vector<EarlyMessage>& deliverableMessages) {
  constexpr size_t kMaxEarly = 21;
  // A repeated message is acknowledged again, because the first acknowledgement may have been
  // lost.
  if (number < expectedNumber_ || earlyMessages_.contains(number)) return true;
  // The expected message is accepted even when 21 early ones are stored, since only it can release
  // them.
  if (number == expectedNumber_ ? !hasSpace : earlyMessages_.size() >= kMaxEarly) return false;
  earlyMessages_.insert({number, {{data.begin(), data.end()}, sequenceNumber}});
  // If 5 is expected and 6 and 7 are stored, receiving 5 delivers all three, and 8 is expected
  // next.
  for (auto next = earlyMessages_.find(expectedNumber_); next != earlyMessages_.end();
       next = earlyMessages_.find(expectedNumber_)) {
    deliverableMessages.push_back(std::move(next->second));
    earlyMessages_.erase(next);
    ++expectedNumber_;
  }
  return true;
}

}  // namespace uidl
