#include "uidl/link/channel_inbox.h"

namespace uidl {
namespace {

constexpr size_t kMostBytes = 1 << 20;
constexpr size_t kMostWithReliable = kMostBytes + (64 << 10);  // datagrams don't hold those up

// Also what a message takes beside its data.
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
