#include "rux/send_channel.h"

#include <algorithm>

#include "base/bytes.h"
#include "rux/ack.h"

namespace rux {
namespace {

using base::milliseconds;

constexpr size_t kWindows[] = {256, 4096};  // packets; a receiver can't hold more

}  // namespace

void SendChannel::Queue(std::span<const uint8_t> message) {
  std::string length;
  base::AppendBig32(length, static_cast<uint32_t>(message.size()));
  queue_.insert(queue_.end(), length.begin(), length.end());
  queue_.insert(queue_.end(), message.begin(), message.end());
}

size_t SendChannel::Send(int64_t budget, Time now) {
  int64_t sent = 0;
  for (size_t place = 0; lost_ > 0 && sent < budget; ++place) {
    Sent& packet = window_[place];
    if (!packet.isLost) continue;
    packet.isLost = false;
    --lost_;
    rate_.OnLost(packet.payload.size(), packet.round);
    Transmit(packet, place, now);
    sent += packet.payload.size();
  }
  while (!queue_.empty() && sent < budget && window_.size() < kWindows[number_]) {
    const auto end = queue_.begin() + std::min(queue_.size(), kLargestPayload);
    Sent& packet = window_.emplace_back(Sent{.payload = {queue_.begin(), end}});
    queue_.erase(queue_.begin(), end);
    Transmit(packet, window_.size() - 1, now);
    onItsWay_ += packet.payload.size();
    sent += packet.payload.size();
  }
  if (sent == 0) {
    rate_.OnNothingToSend();
    if (!window_.empty()) SendNotify(now);
  }
  return sent;
}

void SendChannel::Transmit(Sent& packet, size_t place, Time now) {
  packet.sequence = ++sequence_;
  packet.time = now;
  packet.round = rate_.round();
  rate_.OnSent(packet.payload.size());
  link_.Send({.type = Packet::kData,
              .sequence = packet.sequence,
              .index = static_cast<uint16_t>(base_ + place),
              .channel = number_,
              .asksForAck = AsksForAck(now),
              .payload = packet.payload});
}

// Every few packets, and after a pause.
bool SendChannel::AsksForAck(Time now) {
  constexpr int kPackets = 8;
  constexpr milliseconds kPause{20};
  if (++sinceAskedForAck_ < kPackets && now - askedForAck_ < kPause) return false;
  sinceAskedForAck_ = 0;
  askedForAck_ = now;
  return true;
}

// Makes the other end tell what has come. Its sequence shows that what went before is lost.
void SendChannel::SendNotify(Time now) {
  constexpr milliseconds kPause{50};
  if (now - lastNotify_ < kPause) return;
  lastNotify_ = now;
  link_.Send({.type = Packet::kNotify, .sequence = ++sequence_, .channel = number_});
}

void SendChannel::OnAck(const Packet& ack, Time now) {
  if (Ahead(ack.sequence, sequence_) > 0) return;
  if (Ahead(ack.sequence, latestArrived_) > 0) latestArrived_ = ack.sequence;
  // An old ack may expect what has arrived since then.
  const int expected = Ahead(ack.index, base_);
  size_t arrived = expected > 0 ? MarkArrived(0, expected, now) : 0;
  const Runs runs = ReadRuns(ack, link_.version);
  uint16_t index = runs.first;
  for (const Run& run : runs.list) {
    if (run.hasCome) arrived += MarkArrived(static_cast<uint16_t>(index - base_), run.length, now);
    index = static_cast<uint16_t>(index + run.length);
  }
  onItsWay_ -= arrived;
  while (!window_.empty() && window_.front().hasArrived) {
    window_.pop_front();
    ++base_;
  }
  FindLost(now);
  rate_.OnAck(arrived, now);
}

// Returns the bytes that weren't known to have arrived.
size_t SendChannel::MarkArrived(size_t place, size_t count, Time now) {
  size_t bytes = 0;
  for (const size_t end = std::min(place + count, window_.size()); place < end; ++place) {
    Sent& packet = window_[place];
    if (packet.hasArrived) continue;
    packet.hasArrived = true;
    if (packet.isLost) --lost_;
    packet.isLost = false;
    bytes += packet.payload.size();
    if (packet.sequence == latestArrived_) {
      rate_.OnRoundTrip(std::chrono::duration_cast<milliseconds>(now - packet.time));
    }
  }
  return bytes;
}

// Packets can overtake each other, but not by much.
void SendChannel::FindLost(Time now) {
  constexpr int kOvertakers = 3;
  const milliseconds patience = std::max(milliseconds(50), rate_.shortestRoundTrip());
  for (Sent& packet : window_) {
    const int later = Ahead(latestArrived_, packet.sequence);
    if (packet.hasArrived || packet.isLost || later < kOvertakers - 1) continue;
    if (later < kOvertakers && now - packet.time <= patience) continue;
    packet.isLost = true;
    ++lost_;
  }
}

}  // namespace rux
