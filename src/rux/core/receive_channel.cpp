#include "rux/core/receive_channel.h"

#include <algorithm>

#include "rux/core/ack.h"

namespace rux {
namespace {

using base::milliseconds;

constexpr int kRepeats = 11;

// Limits the memory for packets that wait for an earlier packet. Each packet counts with its
// payload and this overhead. A sender with packets of the usual size has at most half as much data
// in flight.
constexpr size_t kPacketCost = 100;
constexpr size_t kMostAhead = 16 << 20;

}  // namespace

void ReceiveChannel::OnData(const Packet& packet) {
  if (number_ == kData) meter_.Add(packet.payload.size(), route_.now);
  // Packet numbers repeat after 65536 packets. So the transmission number of a very late packet can
  // look newer than all others. It must not be recorded as the latest one.
  const int place = Ahead(packet.index, next_);
  const bool isExpected = place >= 0 && place < kWindow;
  if (isExpected || Ahead(packet.sequence, latest_) < kWindow) NoteSequence(packet);
  Store(packet);
  ++unacknowledged_;
  const int every = options_.config.ackEvery;
  if (packet.asksForAck || (every > 0 && unacknowledged_ >= every)) isUrgent_ = true;
  SendAck(route_.rules.ackPause);
  repeats_ = kRepeats;
}

void ReceiveChannel::Store(const Packet& packet) {
  const int place = Ahead(packet.index, next_);
  const size_t cost = packet.payload.size() + kPacketCost;
  const auto take = [&](std::string_view payload) {
    counts.bytes += static_cast<int64_t>(payload.size());
    if (number_ == kData || options_.config.msgChannelOn) messages.Append(payload);
    ++next_;
  };
  if (place == 0) {
    take(packet.payload);
    for (; !ahead_.empty() && ahead_.front().index == next_; ahead_.pop_front()) {
      const std::string& payload = ahead_.front().payload;
      bytesAhead_ -= payload.size() + kPacketCost;
      take(payload);
    }
    return;
  }
  const auto later = std::ranges::lower_bound(
      ahead_, place, {}, [this](const Early& one) { return Ahead(one.index, next_); });
  if (place < 0 || (later != ahead_.end() && later->index == packet.index)) {
    ++counts.doubles;
  } else if (place >= kWindow || bytesAhead_ + cost > kMostAhead) {
    ++counts.outOfWindow;  // the peer will send this packet again
  } else {
    ahead_.insert(later, {packet.index, std::string(packet.payload)});
    bytesAhead_ += cost;
  }
}

void ReceiveChannel::Clear() {
  ahead_.clear();
  bytesAhead_ = 0;
  messages.Clear();
}

void ReceiveChannel::NoteSequence(const Packet& packet) {
  const int ahead = Ahead(packet.sequence, latest_);
  if (ahead > 0) latest_ = packet.sequence;
  if (route_.rules.gapsHurry && ahead > std::max(options_.config.lossThreshold, 1))
    isUrgent_ = true;
}

void ReceiveChannel::OnNotify(const Packet& packet) {
  // An ack request has no index that would show whether it is very late. Its transmission number
  // may be ahead by a whole lost window and by the ack requests sent since then, but not by more.
  if (Ahead(packet.sequence, latest_) < 2 * kWindow) NoteSequence(packet);
  isUrgent_ = true;
  answersNotify_ = true;
  SendAck({});
  repeats_ = kRepeats;
}

void ReceiveChannel::OnTimer() {
  if (unacknowledged_ == 0) {
    if (repeats_ == 0) return;
    --repeats_;
  }
  SendAck(std::max(route_.rules.ackPause, milliseconds(50)));
}

void ReceiveChannel::SendAck(milliseconds pause) {
  constexpr int kShortest = 5;
  pause = std::min(pause, milliseconds(std::max(options_.config.maxAckDelay, kShortest)));
  if (!isUrgent_ && route_.now - lastAck_ < pause) return;
  Runs runs{.first = next_, .bytesPerSecond = meter_.bytesPerSecond(), .list = {}};
  if (!ahead_.empty()) runs.first = ahead_.front().index;
  uint16_t end = runs.first;  // index after the last run
  for (const auto& [index, payload] : ahead_) {
    if (index != end) runs.list.push_back({false, static_cast<size_t>(Ahead(index, end))});
    if (runs.list.empty() || !runs.list.back().hasCome) runs.list.push_back({true, 0});
    ++runs.list.back().length;
    end = static_cast<uint16_t>(index + 1);
  }
  const Version version = route_.rules.version;
  const std::string payload = WriteRuns(runs, version);
  route_.Send({.type = Packet::kAck,
               .sequence = latest_,
               .index = next_,
               .channel = number_,
               .asksForAck = version == Version::kTwo && answersNotify_,
               .isShort = runs.list.empty(),
               .isIdle = unacknowledged_ == 0 && !answersNotify_,
               .payload = payload});
  lastAck_ = route_.now;
  unacknowledged_ = 0;
  isUrgent_ = false;
  answersNotify_ = false;
}

}  // namespace rux
