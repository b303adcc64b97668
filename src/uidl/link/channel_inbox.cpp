#include "uidl/link/channel_inbox.h"

namespace uidl {
namespace {

constexpr size_t kMaxBytes = 1 << 20;
// Reliable messages can use another 64 KiB, so that they still fit when other messages have filled
// the inbox.
constexpr size_t kMaxBytesWithReliable = kMaxBytes + (64 << 10);

// Returns how much of the inbox's capacity a message uses: its data and the overhead of storing it.
size_t StoredSize(std::span<const uint8_t> data) {
  constexpr size_t kOverhead = 64;
  return kOverhead + data.size();
}

}  // namespace

void ChannelInbox::AddMessage(std::span<const uint8_t> data, uint16_t sequenceNumber) {
  if (bytes_ + StoredSize(data) <= kMaxBytes) AddReliableMessage(data, sequenceNumber);
}

bool ChannelInbox::HasSpaceForReliableMessage() const {
  return bytes_ < kMaxBytesWithReliable;
}

void ChannelInbox::AddReliableMessage(std::span<const uint8_t> data, uint16_t sequenceNumber) {
  if (data.empty()) return;
  bytes_ += StoredSize(data);
  messages_.push({{data.begin(), data.end()}, sequenceNumber, false});
}

std::optional<ChannelInbox::ReceivedMessage> ChannelInbox::TakeNextMessage() {
  if (messages_.empty()) return std::nullopt;
  ReceivedMessage message = std::move(messages_.front());
  messages_.pop();
  bytes_ -= StoredSize(message.data);
  message.followsLoss = message.sequenceNumber != expectedSequence_;
  expectedSequence_ = message.sequenceNumber + 1;
  return message;
}

}  // namespace uidl
