#include "uidl/link/channels.h"

#include "uidl.h"

namespace uidl {
namespace {

constexpr base::milliseconds kReliableSendInterval{50};
constexpr base::milliseconds kIdleDelay{500};  // how long after the last message OnIdle is called

}  // namespace

int Channels::FindFreeChannel() const {
  const auto found = std::ranges::find(channels_, false, &Channel::isOn);
  return found == channels_.end() ? UIDL_ER_NO_FREE_CHANNEL
                                  : static_cast<int>(found - channels_.begin());
}

int Channels::TurnOnChannel(uint8_t channel) {
  if (channel >= kCount) return UIDL_ER_CHANNEL_OFF;
  channels_[channel].isOn = true;
  return 0;
}

Channels::Channel Channels::TurnOffChannel(uint8_t channel) {
  Channel off = std::exchange(channels_[channel], {});
  channels_[channel].isOn = channel == 0;
  channels_[channel].sentCount = off.sentCount;
  channels_[channel].receivedCount = off.receivedCount;
  return off;
}

uint32_t Channels::SumCounters(uint32_t Channel::*counter) const {
  uint32_t count = 0;
  for (const Channel& channel : channels_) count += channel.isOn ? channel.*counter : 0;
  return count;
}

void Channels::SwapSink(uint8_t channel, std::shared_ptr<ChannelSink>& sink, bool wantsIdleCalls) {
  channels_[channel].sink.swap(sink);
  channels_[channel].wantsIdleCalls = wantsIdleCalls;
  channels_[channel].hasNewMessages = false;
}

std::shared_ptr<ChannelSink> Channels::BeginSinkCall(uint8_t channel) {
  const std::shared_ptr<ChannelSink>& sink = channels_[channel].sink;
  if (!sink) return nullptr;
  calledSink_ = sink.get();
  calledChannel_ = channel;
  return sink;
}

Channels::Recipient Channels::ReceiveMessage(uint8_t channel, std::span<const uint8_t> data,
                                             uint16_t sequenceNumber, Time now) {
  Channel& target = channels_[channel];
  if (!target.isOn && !target.sink) return Recipient::kNone;
  ++target.receivedCount;
  if (!target.sink) {
    target.inbox.AddMessage(data, sequenceNumber);
    return Recipient::kReader;
  }
  if (target.wantsIdleCalls) {
    lastMessageTime_ = now;
    target.hasNewMessages = true;
    if (nextIdleCheck_ == Time::max()) nextIdleCheck_ = now + kIdleDelay;
  }
  return Recipient::kSink;
}

int Channels::QueueReliableMessage(uint8_t channel, std::span<const uint8_t> data, Time now) {
  if (!IsChannelOn(channel)) return UIDL_ER_CHANNEL_OFF;
  ReliableQueue& queue = channels_[channel].reliableQueue;
  if (queue.isDroppingMessages()) return UIDL_ER_RELIABLE_ABORTED;
  if (!queue.AddMessage(data)) return UIDL_ER_QUEUE_FULL;
  nextReliableSend_ = std::min(nextReliableSend_, now);
  return 0;
}

int Channels::DropReliableMessages(uint8_t channel, Time now) {
  if (!IsChannelOn(channel)) return UIDL_ER_CHANNEL_OFF;
  channels_[channel].reliableQueue.StartDroppingMessages();
  nextReliableSend_ = std::min<Time>(nextReliableSend_, now + kReliableSendInterval);
  return 0;
}

bool Channels::AreReliableMessagesDelivered(uint8_t channel) const {
  return channel >= kCount || channels_[channel].reliableQueue.IsEmpty();
}

std::optional<ReliableMessage> Channels::AnswerReliableMessage(const ReliableMessage& message) {
  const auto& [channel, sequence, number, data, acknowledges] = message;
  if (!IsChannelOn(channel)) return std::nullopt;
  Channel& target = channels_[channel];
  if (acknowledges) {
    target.reliableQueue.RemoveAcknowledgedMessage(number);
    return std::nullopt;
  }
  std::vector<ReliableQueue::EarlyMessage> inOrder;
  const bool hasSpace = target.inbox.HasSpaceForReliableMessage();
  if (!target.reliableQueue.ReceiveMessage(number, data, sequence, hasSpace, inOrder))
    return std::nullopt;
  for (const auto& one : inOrder) {
    ++target.receivedCount;
    target.inbox.AddReliableMessage(one.data, one.sequenceNumber);
  }
  return ReliableMessage{channel, TakeNextSequenceNumber(channel), number, {}, true};
}

std::vector<ReliableMessage> Channels::GetReliableMessagesToSend(bool hasRoute, Time now) {
  std::vector<ReliableMessage> messages;
  if (now < nextReliableSend_) return messages;
  nextReliableSend_ = Time::max();
  for (uint8_t channel = 0; channel < kCount; ++channel) {
    ReliableQueue& queue = channels_[channel].reliableQueue;
    queue.FinishDroppingMessages();
    if (!queue.unacknowledgedMessages().empty()) nextReliableSend_ = now + kReliableSendInterval;
    if (!hasRoute) continue;
    for (const auto& one : queue.unacknowledgedMessages()) {
      messages.push_back({channel, TakeNextSequenceNumber(channel), one.number, one.data});
    }
  }
  return messages;
}

std::vector<uint8_t> Channels::TakeIdleChannels(Time now) {
  std::vector<uint8_t> idle;
  if (now < nextIdleCheck_) return idle;
  nextIdleCheck_ =
      now - lastMessageTime_ < kIdleDelay ? lastMessageTime_ + kIdleDelay : Time::max();
  if (nextIdleCheck_ != Time::max()) return idle;
  for (uint8_t channel = 0; channel < kCount; ++channel) {
    if (std::exchange(channels_[channel].hasNewMessages, false)) idle.push_back(channel);
  }
  return idle;
}

}  // namespace uidl
