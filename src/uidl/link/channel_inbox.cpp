#include "uidl/link/channel_inbox.h"

namespace uidl {

// What nobody reads is lost, as datagrams may be.
void Inbox::Add(std::span<const uint8_t> data, uint16_t sequence) {
  constexpr size_t kMostBytes = 16 << 20;
  if (data.empty() || bytes_ + data.size() > kMostBytes) return;
  bytes_ += data.size();
  letters_.push({{data.begin(), data.end()}, sequence, false});
}

std::optional<Inbox::Letter> Inbox::Take() {
  if (letters_.empty()) return std::nullopt;
  Letter letter = std::move(letters_.front());
  letters_.pop();
  bytes_ -= letter.data.size();
  letter.isBehindGap = letter.sequence != expected_;
  expected_ = letter.sequence + 1;
  return letter;
}

}  // namespace uidl
