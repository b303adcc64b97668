#include "uidl/link/channel_inbox.h"

namespace uidl {
namespace {

constexpr size_t kMostBytes = 1 << 20;
// Reliable messages have some space of their own, so that unread datagrams don't block them.
constexpr size_t kMostWithReliable = kMostBytes + (64 << 10);

// Returns how much memory a message counts for: its data and the overhead of storing it.
size_t SizeOf(std::span<const uint8_t> data) {
  constexpr size_t kOwn = 64;
  return kOwn + data.size();
}

}  // namespace

void Inbox::Add(std::span<const uint8_t> data, uint16_t sequence) {
  if (bytes_ + SizeOf(data) <= kMostBytes) AddReliable(data, sequence);
}

bool Inbox::HasRoomForReliable() const {
  return bytes_ < kMostWithReliable;
}

void Inbox::AddReliable(std::span<const uint8_t> data, uint16_t sequence) {
  if (data.empty()) return;
  bytes_ += SizeOf(data);
  letters_.push({{data.begin(), data.end()}, sequence, false});
}

std::optional<Inbox::Letter> Inbox::Take() {
  if (letters_.empty()) return std::nullopt;
  Letter letter = std::move(letters_.front());
  letters_.pop();
  bytes_ -= SizeOf(letter.data);
  letter.isBehindGap = letter.sequence != expected_;
  expected_ = letter.sequence + 1;
  return letter;
}

}  // namespace uidl
