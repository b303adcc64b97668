#include "rux/core/send_channel.h"

#include <algorithm>
#include <utility>

#include "rux/core/ack.h"

namespace rux {

using base::milliseconds;

void SendChannel::QueueMessage(std::string prefixedMessage) {
  queuedBytes_ += prefixedMessage.size();
  queue_.push_back(std::move(prefixedMessage));
}

bool SendChannel::IsCongested() const {
  // Packets can be delayed this long even if the network isn't congested.
  constexpr milliseconds kLongestQueueing{50};
  const milliseconds limit = traffic_.roundTrip.shortest + kLongestQueueing;
  return std::ranges::any_of(window_, [&](const SentPacket& packet) {
    return !packet.hasArrived && route_.now - packet.sendTime > limit;
  });
}

int64_t SendChannel::SendPackets(int64_t byteBudget, bool isRampingUp) {
  int64_t sent = 0;
  for (size_t position = 0; lostPackets_ > 0 && sent < byteBudget; ++position) {
    SentPacket& packet = window_[position];
    if (!packet.isLost) continue;
    packet.isLost = false;
    --lostPackets_;
    ++counts.packetsRetransmitted;
    Transmit(packet, position, isRampingUp);
    sent += static_cast<int64_t>(packet.payload.size());
  }
  while (queuedBytes() > 0 && sent < byteBudget &&
         window_.size() < options_.WindowSizeInPackets(channelNumber_)) {
    SentPacket& packet = window_.emplace_back(SentPacket{.payload = TakeNextPayload()});
    const size_t size = packet.payload.size();
    bytesInFlight_ += size;
    if (channelNumber_ == kData) traffic_.newBytes += static_cast<int64_t>(size);
    Transmit(packet, window_.size() - 1, isRampingUp);
    packet.firstTransmission = packet.latestTransmission;
    sent += static_cast<int64_t>(size);
  }
  if (sent == 0 && !window_.empty()) SendAckRequest();
  if (channelNumber_ == kData) traffic_.bytesInFlight = static_cast<int64_t>(bytesInFlight_);
  return sent;
}

// Returns the payload of the next packet: as many queued bytes as fit into it. The application's
// settings can forbid that messages share a packet, or that they are split between packets.
std::string SendChannel::TakeNextPayload() {
  const size_t maxSize = options_.MaxPayloadSize();
  const bool canSharePacket = options_.config.packMode != 0;
  const bool canSplitMessages = canSharePacket && !options_.config.keepPieces;
  std::string payload;
  payload.reserve(std::min(queuedBytes_, maxSize));
  while (!queue_.empty() && payload.size() < maxSize) {
    const std::string_view remaining = std::string_view(queue_.front()).substr(sentBytesOfFirst_);
    const size_t freeSpace = maxSize - payload.size();
    if (!payload.empty() &&
        (!canSharePacket || (!canSplitMessages && remaining.size() > freeSpace)))
      break;
    payload += remaining.substr(0, freeSpace);
    sentBytesOfFirst_ += std::min(remaining.size(), freeSpace);
    if (sentBytesOfFirst_ < queue_.front().size()) break;
    queue_.pop_front();
    sentBytesOfFirst_ = 0;
  }
  queuedBytes_ -= payload.size();
  return payload;
}

void SendChannel::Transmit(SentPacket& packet, size_t windowPosition, bool isRampingUp) {
  const Time now = route_.now;
  packet.latestTransmission = ++latestTransmission_;
  packet.sendTime = now;
  packet.isLossIgnored = false;
  if (channelNumber_ == kData)
    traffic_.latestTransmission = static_cast<uint16_t>(latestTransmission_);
  traffic_.sentBytes += static_cast<int64_t>(packet.payload.size());
  ++counts.packetsSent;
  rateMeter_.AddPacket(packet.payload.size(), now);
  route_.Send({.type = Packet::kData,
               .transmissionNumber = static_cast<uint16_t>(latestTransmission_),
               .index = static_cast<uint16_t>(windowStart_ + windowPosition),
               .channel = channelNumber_,
               .requestsAck = MustRequestAck(isRampingUp),
               .payload = packet.payload});
  lastSendTime_ = now;
}

// Returns whether the next packet must request an ack. One of every few packets requests an ack,
// and so does the first packet after a pause.
bool SendChannel::MustRequestAck(bool isRampingUp) {
  constexpr int kMinWhileRampingUp = 8;
  const VersionRules& rules = route_.rules;
  const Time now = route_.now;
  int packets = options_.config.ackEvery;
  if (packets <= 0) packets = std::clamp(rateMeter_.packetsPerSecond() / 20, 1, 200);
  if (options_.config.ackEvery <= 0 && isRampingUp) packets = std::max(packets, kMinWhileRampingUp);
  const milliseconds pause =
      std::clamp(traffic_.roundTrip.shortest, rules.minPauseBeforeRequest, milliseconds(20));
  const bool isForced = channelNumber_ == kData && std::exchange(traffic_.mustRequestAck, false);
  if (++packetsSinceRequest_ < packets && !mustRequestAck_ && !isForced &&
      now - lastAckRequest_ < rules.ackRequestInterval && now - lastSendTime_ < pause) {
    return false;
  }
  packetsSinceRequest_ = 0;
  mustRequestAck_ = false;
  lastAckRequest_ = now;
  return true;
}

// Requests an ack. The answer shows which of the packets that were sent before this request are
// probably lost.
void SendChannel::SendAckRequest() {
  const Time now = route_.now;
  if (now - lastAckRequestPacket_ < route_.rules.ackRequestPacketInterval) return;
  lastAckRequestPacket_ = lastSendTime_ = now;
  if (route_.rules.acksDelayNextRequest) lastAckRequest_ = now;
  ++counts.ackRequestPackets;
  const auto sequence = static_cast<uint16_t>(++latestTransmission_);
  route_.Send(
      {.type = Packet::kAckRequest, .transmissionNumber = sequence, .channel = channelNumber_});
  if (channelNumber_ == kData) traffic_.latestTransmission = sequence;
}

AckResult SendChannel::OnAck(const Packet& ack) {
  AckResult result{.isForData = channelNumber_ == kData,
                   .latestArrivedTransmission = static_cast<uint16_t>(latestArrivedTransmission_)};
  const int expected = SubtractPacketNumbers(ack.index, windowStart_);
  // Ignore an ack that seems to expect a packet beyond all packets that were sent. It is extremely
  // late, and the packet numbers have started again from 0 since then.
  if (expected > static_cast<int>(window_.size())) return result;
  // The ack contains only the low 16 bits of a transmission number. Find the latest transmission
  // with these bits.
  const int64_t arrived =
      latestTransmission_ - static_cast<uint16_t>(latestTransmission_ - ack.transmissionNumber);
  if (arrived < 0) return result;
  latestArrivedTransmission_ = std::max(latestArrivedTransmission_, arrived);
  if (route_.rules.acksDelayNextRequest) lastAckRequest_ = route_.now;
  // An ack confirms all packets before the expected index. In an old ack, this index can lie before
  // the window. Such an ack confirms nothing new.
  const size_t inOrder = expected > 0 ? MarkPacketsAsArrived(0, expected) : 0;
  size_t ahead = 0;
  const AckPayload ackPayload = DecodeAckPayload(ack, route_.rules.version);
  uint16_t index = ackPayload.firstIndex;
  for (const PacketRun& run : ackPayload.runs) {
    if (run.isReceived)
      ahead += MarkPacketsAsArrived(static_cast<uint16_t>(index - windowStart_), run.length);
    index = static_cast<uint16_t>(index + run.length);
  }
  bytesInFlight_ -= inOrder + ahead;
  if (channelNumber_ == kData) traffic_.bytesInFlight = static_cast<int64_t>(bytesInFlight_);
  RemoveDeliveredPackets();
  MarkLostPackets();

  const bool isRepeated =
      std::exchange(lastAckTransmission_, ack.transmissionNumber) == ack.transmissionNumber;
  const bool isIdle =
      isRepeated && ack.isIdleAck && !ack.requestsAck && bytesInFlight_ > 0 && inOrder + ahead == 0;
  // An idle ack reports that no data has arrived. Don't count it if this channel has sent nothing
  // since the previous ack, because then this is normal.
  const bool hasSent =
      std::exchange(transmissionAtLastAck_, latestTransmission_) != latestTransmission_;
  idleAcks_ = isIdle ? idleAcks_ + hasSent : 0;
  result.newlyAcknowledgedBytes = route_.rules.countsEarlyPackets ? inOrder + ahead : inOrder;
  result.latestArrivedTransmission = static_cast<uint16_t>(latestArrivedTransmission_);
  result.peerReceiveRate = ackPayload.bytesPerSecond;
  result.idleAcks = idleAcks_;
  return result;
}

// Marks packets of the window as arrived. Returns the total payload size of the packets that
// weren't marked before.
size_t SendChannel::MarkPacketsAsArrived(size_t firstPosition, size_t packetCount) {
  size_t bytes = 0;
  for (const size_t end = std::min(firstPosition + packetCount, window_.size());
       firstPosition < end; ++firstPosition) {
    SentPacket& packet = window_[firstPosition];
    if (packet.hasArrived) continue;
    packet.hasArrived = true;
    ++counts.packetsAcknowledged;
    if (packet.isLost) --lostPackets_;
    packet.isLost = false;
    bytes += packet.payload.size();
    if (packet.latestTransmission != latestArrivedTransmission_) continue;
    const auto trip = std::chrono::duration_cast<milliseconds>(route_.now - packet.sendTime);
    RoundTrip& roundTrip = traffic_.roundTrip;
    roundTrip.latest = std::max(trip, milliseconds(1));
    roundTrip.shortest = std::min(roundTrip.shortest, roundTrip.latest);
    roundTripSendTime_ = packet.sendTime;
  }
  return bytes;
}

void SendChannel::RemoveDeliveredPackets() {
  for (; !window_.empty() && window_.front().hasArrived; window_.pop_front()) {
    const std::string& payload = window_.front().payload;
    ++windowStart_;
    ++counts.packetsDelivered;
    counts.bytesDelivered += static_cast<int64_t>(payload.size());
    if (options_.config.writeEventsOn) deliveredMessages.Append(payload);
  }
}

// Marks the packets that are probably lost, because later packets have arrived. A packet that is
// overtaken by only a few others isn't marked yet, because this often happens in a network.
void SendChannel::MarkLostPackets() {
  const int overtakers = std::max(options_.config.lossThreshold, 1);
  for (SentPacket& packet : window_) {
    // This packet and the following ones were sent after the latest one that has arrived, so they
    // may still be on their way.
    if (packet.firstTransmission > latestArrivedTransmission_) break;
    const int64_t later = latestArrivedTransmission_ - packet.latestTransmission;
    if (packet.hasArrived || packet.isLost || later <= 0) continue;
    const auto ms = [](auto span) { return std::chrono::duration_cast<milliseconds>(span); };
    const LossEvidence evidence{.laterTransmissions = later,
                                .age = ms(route_.now - packet.sendTime),
                                .sentEarlierBy = ms(roundTripSendTime_ - packet.sendTime)};
    if (later < overtakers && !route_.rules.isLost(evidence, traffic_.roundTrip)) continue;
    packet.isLost = true;
    ++lostPackets_;
    if (!packet.isLossIgnored) traffic_.lostBytes += static_cast<int64_t>(packet.payload.size());
  }
}

void SendChannel::Clear() {
  queue_.clear();
  window_.clear();
  deliveredMessages.Clear();
  sentBytesOfFirst_ = queuedBytes_ = bytesInFlight_ = lostPackets_ = 0;
}

void SendChannel::IgnoreCurrentLosses() {
  for (SentPacket& packet : window_) packet.isLossIgnored = true;
}

}  // namespace rux
