#include "rux/core/receive_channel.h"

#include <algorithm>

#include "rux/core/ack.h"

namespace rux {
namespace {

using base::milliseconds;

constexpr int kAckRepeats = 11;

// kMaxEarlyBytes limits the memory for packets that have arrived out of order. Each of them counts
// as the size of its payload plus kPacketOverhead. A peer that sends packets of the usual size
// never reaches the limit.
constexpr size_t kPacketOverhead = 100;
constexpr size_t kMaxEarlyBytes = 16 << 20;

}  // namespace

void ReceiveChannel::OnDataPacket(const Packet& packet) {
  if (channelNumber_ == kData) rateMeter_.AddPacket(packet.payload.size(), route_.now);
  // After 65535, transmission numbers start again from 0. The number of a very late packet can
  // therefore seem to be far ahead of the latest one. Ignore such a number, unless the packet's
  // index shows that the packet isn't late.
  const int distance = SubtractPacketNumbers(packet.index, nextExpectedIndex_);
  const bool isExpected = distance >= 0 && distance < kWindowSize;
  if (isExpected ||
      SubtractPacketNumbers(packet.transmissionNumber, latestTransmission_) < kWindowSize)
    UpdateLatestTransmission(packet);
  StorePacket(packet);
  ++packetsSinceAck_;
  const int every = options_.config.ackEvery;
  if (packet.requestsAck || (every > 0 && packetsSinceAck_ >= every)) mustAckNow_ = true;
  SendAckIfDue(route_.rules.ackInterval);
  remainingRepeats_ = kAckRepeats;
}

void ReceiveChannel::StorePacket(const Packet& packet) {
  const int distance = SubtractPacketNumbers(packet.index, nextExpectedIndex_);
  const size_t cost = packet.payload.size() + kPacketOverhead;
  const auto take = [&](std::string_view payload) {
    counts.bytes += static_cast<int64_t>(payload.size());
    if (channelNumber_ == kData || options_.config.msgChannelOn) messages.Append(payload);
    ++nextExpectedIndex_;
  };
  if (distance == 0) {
    take(packet.payload);
    for (; !earlyPackets_.empty() && earlyPackets_.front().index == nextExpectedIndex_;
         earlyPackets_.pop_front()) {
      const std::string& payload = earlyPackets_.front().payload;
      earlyBytes_ -= payload.size() + kPacketOverhead;
      take(payload);
    }
    return;
  }
  const auto later =
      std::ranges::lower_bound(earlyPackets_, distance, {}, [this](const EarlyPacket& one) {
        return SubtractPacketNumbers(one.index, nextExpectedIndex_);
      });
  if (distance < 0 || (later != earlyPackets_.end() && later->index == packet.index)) {
    ++counts.duplicates;
  } else if (distance >= kWindowSize || earlyBytes_ + cost > kMaxEarlyBytes) {
    ++counts.outOfWindow;  // the peer will send this packet again
  } else {
    earlyPackets_.insert(later, {packet.index, std::string(packet.payload)});
    earlyBytes_ += cost;
  }
}

void ReceiveChannel::Clear() {
  earlyPackets_.clear();
  earlyBytes_ = 0;
  messages.Clear();
}

void ReceiveChannel::UpdateLatestTransmission(const Packet& packet) {
  const int ahead = SubtractPacketNumbers(packet.transmissionNumber, latestTransmission_);
  if (ahead > 0) latestTransmission_ = packet.transmissionNumber;
  if (route_.rules.acksGapsImmediately && ahead > std::max(options_.config.lossThreshold, 1))
    mustAckNow_ = true;
}

void ReceiveChannel::OnAckRequest(const Packet& packet) {
  // Ignore the transmission number of a very late ack request. Because these numbers repeat after
  // 65536 transmissions, it can seem to be far ahead.
  if (SubtractPacketNumbers(packet.transmissionNumber, latestTransmission_) < 2 * kWindowSize)
    UpdateLatestTransmission(packet);
  mustAckNow_ = true;
  answersAckRequest_ = true;
  SendAckIfDue({});
  remainingRepeats_ = kAckRepeats;
}

void ReceiveChannel::SendOrRepeatAck() {
  if (packetsSinceAck_ == 0) {
    if (remainingRepeats_ == 0) return;
    --remainingRepeats_;
  }
  SendAckIfDue(std::max(route_.rules.ackInterval, milliseconds(50)));
}

void ReceiveChannel::SendAckIfDue(milliseconds minInterval) {
  constexpr int kMinInterval = 5;
  minInterval =
      std::min(minInterval, milliseconds(std::max(options_.config.maxAckDelay, kMinInterval)));
  if (!mustAckNow_ && route_.now - lastAckTime_ < minInterval) return;
  AckPayload ack{
      .firstIndex = nextExpectedIndex_, .bytesPerSecond = rateMeter_.bytesPerSecond(), .runs = {}};
  if (!earlyPackets_.empty()) ack.firstIndex = earlyPackets_.front().index;
  uint16_t end = ack.firstIndex;  // index of the first packet that ack.runs doesn't describe yet
  for (const auto& [index, payload] : earlyPackets_) {
    if (index != end)
      ack.runs.push_back({false, static_cast<size_t>(SubtractPacketNumbers(index, end))});
    if (ack.runs.empty() || !ack.runs.back().isReceived) ack.runs.push_back({true, 0});
    ++ack.runs.back().length;
    end = static_cast<uint16_t>(index + 1);
  }
  const Version version = route_.rules.version;
  const std::string payload = EncodeAckPayload(ack, version);
  route_.Send({.type = Packet::kAck,
               .transmissionNumber = latestTransmission_,
               .index = nextExpectedIndex_,
               .channel = channelNumber_,
               .requestsAck = version == Version::kTwo && answersAckRequest_,
               .isShortAck = ack.runs.empty(),
               .isIdleAck = packetsSinceAck_ == 0 && !answersAckRequest_,
               .payload = payload});
  lastAckTime_ = route_.now;
  packetsSinceAck_ = 0;
  mustAckNow_ = false;
  answersAckRequest_ = false;
}

}  // namespace rux
