// The channels of a session. Each channel passes received messages to a ChannelSink, or stores them
// in an inbox until the application reads them. It also has a queue of reliable messages to send.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <utility>

#include "base/clock.h"
#include "uidl/link/channel_inbox.h"
#include "uidl/link/reliable_queue.h"
#include "uidl/session.h"

namespace uidl {

// Not thread-safe: the session locks its own mutex before it calls these functions. Unless a
// comment says otherwise, functions that return an int return 0 or a negative error. Channel 0 is
// always on.
class Channels {
 public:
  static constexpr size_t kCount = 32;
  using Time = base::Clock::time_point;

  struct Channel {
    bool isOn = false;
    uint32_t sentCount = 0;
    uint32_t receivedCount = 0;
    std::shared_ptr<ChannelSink> sink;
    bool wantsIdleCalls = false;
    bool hasNewMessages = false;  // messages have arrived since the last OnIdle call
    ChannelInbox inbox;
    ReliableQueue reliableQueue;
  };
  using ChannelArray = std::array<Channel, kCount>;

  Channels() { channels_[0].isOn = true; }

  // These functions accept any channel number, even kCount and above.

  bool IsChannelOn(uint8_t channel) const { return channel < kCount && channels_[channel].isOn; }
  int TurnOnChannel(uint8_t channel);
  int QueueReliableMessage(uint8_t channel, std::span<const uint8_t> data, Time now);
  int DropReliableMessages(uint8_t channel, Time now);
  bool AreReliableMessagesDelivered(uint8_t channel) const;
  // Handles a received reliable message or acknowledgement, and returns the acknowledgement to
  // send, if any. A message that doesn't fit into the inbox isn't acknowledged, so that the peer
  // repeats it.
  std::optional<ReliableMessage> AnswerReliableMessage(const ReliableMessage& message);

  // These functions require a channel number below kCount.

  // Turns off a channel, and returns the sink, the inbox and the queue that it had. Doesn't wait
  // for the sink if it is being called at this moment.
  Channel TurnOffChannel(uint8_t channel);
  bool HasSink(uint8_t channel) const { return channels_[channel].sink != nullptr; }
  void SwapSink(uint8_t channel, std::shared_ptr<ChannelSink>& sink, bool wantsIdleCalls);
  // Marks the channel's sink as being called, and returns it. The caller then calls the sink, and
  // afterwards EndSinkCall. Returns null if the channel has no sink.
  std::shared_ptr<ChannelSink> BeginSinkCall(uint8_t channel);
  void EndSinkCall() { calledSink_ = nullptr; }
  // Returns the sink that is being called for this channel at this moment, or null. This can be a
  // previous sink that SwapSink has replaced during the call.
  const ChannelSink* GetSinkBeingCalled(uint8_t channel) const {
    return calledChannel_ == channel ? calledSink_ : nullptr;
  }
  enum class Recipient { kNone, kReader, kSink };
  // Handles a received message. Returns kReader if the message was added to the inbox, kSink if the
  // caller must pass it to the sink, or kNone if the channel is off.
  Recipient ReceiveMessage(uint8_t channel, std::span<const uint8_t> data, uint16_t sequenceNumber,
                           Time now);
  ChannelInbox& inbox(uint8_t channel) { return channels_[channel].inbox; }
  uint16_t TakeNextSequenceNumber(uint8_t channel) {
    return static_cast<uint16_t>(channels_[channel].sentCount++);
  }

  // Returns the number of the first channel that is off, or a negative error if all channels are
  // on.
  int FindFreeChannel() const;
  ChannelArray TurnOffAllChannels() { return std::exchange(channels_, {}); }
  // These functions return how many messages were sent or received on all channels together.
  // Channels that are off don't count.
  uint32_t CountSentMessages() const { return SumCounters(&Channel::sentCount); }
  uint32_t CountReceivedMessages() const { return SumCounters(&Channel::receivedCount); }
  // Returns the reliable messages to send now: every 50 ms, all messages that the peer hasn't
  // acknowledged yet. They refer to data in the queues, so they are valid only until a queue
  // changes.
  std::vector<ReliableMessage> GetReliableMessagesToSend(bool hasRoute, Time now);
  // Returns the channels whose sinks must now get an OnIdle call, because no message has arrived
  // for half a second after the last one.
  std::vector<uint8_t> TakeIdleChannels(Time now);
  Time nextIdleCheck() const { return nextIdleCheck_; }
  Time nextDueTime() const { return std::min(nextReliableSend_, nextIdleCheck_); }

 private:
  uint32_t SumCounters(uint32_t Channel::*counter) const;

  ChannelArray channels_;
  const ChannelSink* calledSink_ = nullptr;
  uint8_t calledChannel_ = 0;
  Time nextReliableSend_ = Time::max();
  Time nextIdleCheck_ = Time::max();
  Time lastMessageTime_;
};

}  // namespace uidl
