#include "rux/core/send_channel.h"

#include <algorithm>
#include <utility>

#include "rux/core/ack.h"

namespace rux {

using base::milliseconds;

void SendChannel::Queue(std::string frame) {
  queued_ += frame.size();
  queue_.push_back(std::move(frame));
}

bool SendChannel::IsCongested() const {
  constexpr milliseconds kLongestQueueing{50};  // longest usual delay without congestion
  const milliseconds limit = traffic_.roundTrip.shortest + kLongestQueueing;
  return std::ranges::any_of(window_, [&](const Sent& packet) {
    return !packet.hasArrived && route_.now - packet.time > limit;
  });
}

int64_t SendChannel::Send(int64_t budget, bool isRateGrowing) {
  int64_t sent = 0;
  for (size_t place = 0; lost_ > 0 && sent < budget; ++place) {
    Sent& packet = window_[place];
    if (!packet.isLost) continue;
    packet.isLost = false;
    --lost_;
    ++counts.packetsRepeated;
    Transmit(packet, place, isRateGrowing);
    sent += static_cast<int64_t>(packet.payload.size());
  }
  while (queued() > 0 && sent < budget && window_.size() < options_.Window(number_)) {
    Sent& packet = window_.emplace_back(Sent{.payload = TakePayload()});
    const size_t size = packet.payload.size();
    onItsWay_ += size;
    if (number_ == kData) traffic_.newData += static_cast<int64_t>(size);
    Transmit(packet, window_.size() - 1, isRateGrowing);
    packet.first = packet.sequence;
    sent += static_cast<int64_t>(size);
  }
  if (sent == 0 && !window_.empty()) SendNotify();
  if (number_ == kData) traffic_.onItsWay = static_cast<int64_t>(onItsWay_);
  return sent;
}

// Returns the payload of the next packet. It contains as many queued bytes as fit, unless the
// application has chosen that messages don't share packets or aren't split.
std::string SendChannel::TakePayload() {
  const size_t most = options_.LargestPayload();
  const bool packs = options_.config.packMode != 0;
  const bool splits = packs && !options_.config.keepPieces;
  std::string payload;
  payload.reserve(std::min(queued_, most));
  while (!queue_.empty() && payload.size() < most) {
    const std::string_view left = std::string_view(queue_.front()).substr(taken_);
    const size_t room = most - payload.size();
    if (!payload.empty() && (!packs || (!splits && left.size() > room))) break;
    payload += left.substr(0, room);
    taken_ += std::min(left.size(), room);
    if (taken_ < queue_.front().size()) break;
    queue_.pop_front();
    taken_ = 0;
  }
  queued_ -= payload.size();
  return payload;
}

void SendChannel::Transmit(Sent& packet, size_t place, bool isRateGrowing) {
  const Time now = route_.now;
  packet.sequence = ++sequence_;
  packet.time = now;
  packet.isForgiven = false;
  if (number_ == kData) traffic_.sequence = static_cast<uint16_t>(sequence_);
  traffic_.sent += static_cast<int64_t>(packet.payload.size());
  ++counts.packetsSent;
  meter_.Add(packet.payload.size(), now);
  route_.Send({.type = Packet::kData,
               .sequence = static_cast<uint16_t>(sequence_),
               .index = static_cast<uint16_t>(base_ + place),
               .channel = number_,
               .asksForAck = AsksForAck(isRateGrowing),
               .payload = packet.payload});
  lastSend_ = now;
}

// Returns whether the next packet must request an ack: every few packets, and after a pause.
bool SendChannel::AsksForAck(bool isRateGrowing) {
  constexpr int kLeastWhileGrowing = 8;
  const Rules& rules = route_.rules;
  const Time now = route_.now;
  int packets = options_.config.ackEvery;
  if (packets <= 0) packets = std::clamp(meter_.packetsPerSecond() / 20, 1, 200);
  if (options_.config.ackEvery <= 0 && isRateGrowing)
    packets = std::max(packets, kLeastWhileGrowing);
  const milliseconds pause =
      std::clamp(traffic_.roundTrip.shortest, rules.sinceSent, milliseconds(20));
  const bool isForced = number_ == kData && std::exchange(traffic_.asksForAck, false);
  if (++sinceAskedForAck_ < packets && !mustAskForAck_ && !isForced &&
      now - lastRequest_ < rules.sinceRequest && now - lastSend_ < pause) {
    return false;
  }
  sinceAskedForAck_ = 0;
  mustAskForAck_ = false;
  lastRequest_ = now;
  return true;
}

// Asks the peer for an ack. The ack request has a transmission number of its own. So when the peer
// acknowledges it, packets that were sent earlier and are still missing are known to be lost.
void SendChannel::SendNotify() {
  const Time now = route_.now;
  if (now - lastNotify_ < route_.rules.notifyPause) return;
  lastNotify_ = lastSend_ = now;
  if (route_.rules.acksCountAsRequests) lastRequest_ = now;
  ++counts.notifies;
  const auto sequence = static_cast<uint16_t>(++sequence_);
  route_.Send({.type = Packet::kNotify, .sequence = sequence, .channel = number_});
  if (number_ == kData) traffic_.sequence = sequence;
}

AckNews SendChannel::OnAck(const Packet& ack) {
  AckNews news{.isOfData = number_ == kData,
               .latestArrived = static_cast<uint16_t>(latestArrived_)};
  const int expected = Ahead(ack.index, base_);
  // This ack is extremely late: packet numbers repeat, and its next expected index now seems to lie
  // after all packets that were sent.
  if (expected > static_cast<int>(window_.size())) return news;
  // The ack contains only the low 16 bits of a transmission number. Find the latest transmission
  // with these bits.
  const int64_t arrived = sequence_ - static_cast<uint16_t>(sequence_ - ack.sequence);
  if (arrived < 0) return news;
  latestArrived_ = std::max(latestArrived_, arrived);
  if (route_.rules.acksCountAsRequests) lastRequest_ = route_.now;
  // An old ack can have an expected index before the window. It then confirms no packets in order.
  const size_t inOrder = expected > 0 ? MarkArrived(0, expected) : 0;
  size_t ahead = 0;
  const Runs runs = ReadRuns(ack, route_.rules.version);
  uint16_t index = runs.first;
  for (const Run& run : runs.list) {
    if (run.hasCome) ahead += MarkArrived(static_cast<uint16_t>(index - base_), run.length);
    index = static_cast<uint16_t>(index + run.length);
  }
  onItsWay_ -= inOrder + ahead;
  if (number_ == kData) traffic_.onItsWay = static_cast<int64_t>(onItsWay_);
  Release();
  FindLost();

  const bool isRepeated = std::exchange(lastAckSequence_, ack.sequence) == ack.sequence;
  const bool isIdle =
      isRepeated && ack.isIdle && !ack.asksForAck && onItsWay_ > 0 && inOrder + ahead == 0;
  // Count an idle ack only if this channel has sent something since the previous ack. While
  // messages are sent first, no data can arrive.
  const bool hasSent = std::exchange(sequenceAtAck_, sequence_) != sequence_;
  idleAcks_ = isIdle ? idleAcks_ + hasSent : 0;
  news.bytes = route_.rules.runsCountAsProgress ? inOrder + ahead : inOrder;
  news.latestArrived = static_cast<uint16_t>(latestArrived_);
  news.receiveRate = runs.bytesPerSecond;
  news.idleAcks = idleAcks_;
  return news;
}

// Marks packets of the window as arrived. Returns how many payload bytes this has newly marked.
size_t SendChannel::MarkArrived(size_t place, size_t count) {
  size_t bytes = 0;
  for (const size_t end = std::min(place + count, window_.size()); place < end; ++place) {
    Sent& packet = window_[place];
    if (packet.hasArrived) continue;
    packet.hasArrived = true;
    ++counts.packetsKnown;
    if (packet.isLost) --lost_;
    packet.isLost = false;
    bytes += packet.payload.size();
    if (packet.sequence != latestArrived_) continue;
    const auto trip = std::chrono::duration_cast<milliseconds>(route_.now - packet.time);
    RoundTrip& roundTrip = traffic_.roundTrip;
    roundTrip.latest = std::max(trip, milliseconds(1));
    roundTrip.shortest = std::min(roundTrip.shortest, roundTrip.latest);
    sampleTime_ = packet.time;
  }
  return bytes;
}

void SendChannel::Release() {
  for (; !window_.empty() && window_.front().hasArrived; window_.pop_front()) {
    const std::string& payload = window_.front().payload;
    ++base_;
    ++counts.packetsArrived;
    counts.bytesArrived += static_cast<int64_t>(payload.size());
    if (options_.config.writeEventsOn) arrived.Append(payload);
  }
}

// Finds packets that are probably lost because later ones have arrived. A packet isn't lost at
// once, because packets can overtake each other by a little.
void SendChannel::FindLost() {
  const int overtakers = std::max(options_.config.lossThreshold, 1);
  for (Sent& packet : window_) {
    // This packet and all that follow were first sent after the latest one that has arrived.
    if (packet.first > latestArrived_) break;
    const int64_t later = latestArrived_ - packet.sequence;
    if (packet.hasArrived || packet.isLost || later <= 0) continue;
    const auto ms = [](auto span) { return std::chrono::duration_cast<milliseconds>(span); };
    const Overtaking evidence{
        .later = later, .age = ms(route_.now - packet.time), .lead = ms(sampleTime_ - packet.time)};
    if (later < overtakers && !route_.rules.isLost(evidence, traffic_.roundTrip)) continue;
    packet.isLost = true;
    ++lost_;
    if (!packet.isForgiven) traffic_.lost += static_cast<int64_t>(packet.payload.size());
  }
}

void SendChannel::Clear() {
  queue_.clear();
  window_.clear();
  arrived.Clear();
  taken_ = queued_ = onItsWay_ = lost_ = 0;
}

void SendChannel::ForgiveLosses() {
  for (Sent& packet : window_) packet.isForgiven = true;
}

}  // namespace rux
