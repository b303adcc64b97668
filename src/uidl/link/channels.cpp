#include "uidl/link/channels.h"

#include "uidl.h"

namespace uidl {
namespace {

constexpr base::milliseconds kReliablePeriod{50};
constexpr base::milliseconds kIdleTime{500};  // from the last message to the call of OnIdle

}  // namespace

int Channels::GetFree() const {
  const auto found = std::ranges::find(all_, false, &Channel::isOn);
  return found == all_.end() ? UIDL_ER_NO_FREE_CHANNEL : static_cast<int>(found - all_.begin());
}

int Channels::TurnOn(uint8_t channel) {
  if (channel >= kCount) return UIDL_ER_CHANNEL_OFF;
  all_[channel].isOn = true;
  return 0;
}

Channels::Channel Channels::TurnOff(uint8_t channel) {
  Channel off = std::exchange(all_[channel], {});
  all_[channel].isOn = channel == 0;
  all_[channel].sent = off.sent;
  all_[channel].received = off.received;
  return off;
}

uint32_t Channels::Count(uint32_t Channel::*messages) const {
  uint32_t count = 0;
  for (const Channel& channel : all_) count += channel.isOn ? channel.*messages : 0;
  return count;
}

void Channels::SwapSink(uint8_t channel, std::shared_ptr<ChannelSink>& sink, bool wantsIdle) {
  all_[channel].sink.swap(sink);
  all_[channel].wantsIdle = wantsIdle;
  all_[channel].wasBusy = false;
}

std::shared_ptr<ChannelSink> Channels::BeginCall(uint8_t channel) {
  const std::shared_ptr<ChannelSink>& sink = all_[channel].sink;
  if (!sink) return nullptr;
  called_ = sink.get();
  calledChannel_ = channel;
  return sink;
}

Channels::Receiver Channels::Receive(uint8_t channel, std::span<const uint8_t> data,
                                     uint16_t sequence, Time now) {
  Channel& to = all_[channel];
  if (!to.isOn && !to.sink) return Receiver::kNone;
  ++to.received;
  if (!to.sink) {
    to.inbox.Add(data, sequence);
    return Receiver::kReader;
  }
  if (to.wantsIdle) {
    lastData_ = now;
    to.wasBusy = true;
    if (nextIdle_ == Time::max()) nextIdle_ = now + kIdleTime;
  }
  return Receiver::kSink;
}

int Channels::WriteReliable(uint8_t channel, std::span<const uint8_t> data, Time now) {
  if (!IsOn(channel)) return UIDL_ER_CHANNEL_OFF;
  ReliableQueue& queue = all_[channel].reliable;
  if (queue.isDropping()) return UIDL_ER_RELIABLE_ABORTED;
  if (!queue.Add(data)) return UIDL_ER_QUEUE_FULL;
  nextReliable_ = std::min(nextReliable_, now);
  return 0;
}

int Channels::DropReliable(uint8_t channel, Time now) {
  if (!IsOn(channel)) return UIDL_ER_CHANNEL_OFF;
  all_[channel].reliable.BeginDrop();
  nextReliable_ = std::min<Time>(nextReliable_, now + kReliablePeriod);
  return 0;
}

bool Channels::AreReliableSent(uint8_t channel) const {
  return channel >= kCount || all_[channel].reliable.IsEmpty();
}

std::optional<ReliableMessage> Channels::ReceiveReliable(const ReliableMessage& message) {
  const auto& [channel, sequence, number, data, acknowledges] = message;
  if (!IsOn(channel)) return std::nullopt;
  Channel& to = all_[channel];
  if (acknowledges) {
    to.reliable.OnAcknowledged(number);
    return std::nullopt;
  }
  std::vector<ReliableQueue::Early> inOrder;
  const bool hasRoom = to.inbox.HasRoomForReliable();
  if (!to.reliable.Receive(number, data, sequence, hasRoom, inOrder)) return std::nullopt;
  for (const auto& one : inOrder) {
    ++to.received;
    to.inbox.AddReliable(one.data, one.sequence);
  }
  return ReliableMessage{channel, NextSequence(channel), number, {}, true};
}

std::vector<ReliableMessage> Channels::RepeatReliable(bool hasRoad, Time now) {
  std::vector<ReliableMessage> messages;
  if (now < nextReliable_) return messages;
  nextReliable_ = Time::max();
  for (uint8_t channel = 0; channel < kCount; ++channel) {
    ReliableQueue& queue = all_[channel].reliable;
    queue.EndDrop();
    if (!queue.waiting().empty()) nextReliable_ = now + kReliablePeriod;
    if (!hasRoad) continue;
    for (const auto& one : queue.waiting()) {
      messages.push_back({channel, NextSequence(channel), one.number, one.data});
    }
  }
  return messages;
}

std::vector<uint8_t> Channels::TakeIdle(Time now) {
  std::vector<uint8_t> idle;
  if (now < nextIdle_) return idle;
  nextIdle_ = now - lastData_ < kIdleTime ? lastData_ + kIdleTime : Time::max();
  if (nextIdle_ != Time::max()) return idle;
  for (uint8_t channel = 0; channel < kCount; ++channel) {
    if (std::exchange(all_[channel].wasBusy, false)) idle.push_back(channel);
  }
  return idle;
}

}  // namespace uidl
