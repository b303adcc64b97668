// The channels of a session. Each has a sink or an inbox for received messages, and a queue of
// reliable messages to send.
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

// Not thread-safe: the session calls these functions with its own lock locked. Functions that
// return an int return 0 or a negative error. Channel 0 is always on.
class Channels {
 public:
  static constexpr size_t kCount = 32;
  using Time = base::Clock::time_point;

  struct Channel {
    bool isOn = false;
    uint32_t sent = 0;
    uint32_t received = 0;
    std::shared_ptr<ChannelSink> sink;
    bool wantsIdle = false;
    bool wasBusy = false;  // messages have arrived since the last call of OnIdle
    Inbox inbox;
    ReliableQueue reliable;
  };
  using All = std::array<Channel, kCount>;

  Channels() { all_[0].isOn = true; }

  // These functions accept any channel number, even kCount and above.

  bool IsOn(uint8_t channel) const { return channel < kCount && all_[channel].isOn; }
  int TurnOn(uint8_t channel);
  int WriteReliable(uint8_t channel, std::span<const uint8_t> data, Time now);
  int DropReliable(uint8_t channel, Time now);
  bool AreReliableSent(uint8_t channel) const;
  // Handles a received reliable message or acknowledgement, and returns the acknowledgement to
  // send, if any. A message that doesn't fit into the inbox isn't acknowledged, so that the peer
  // repeats it.
  std::optional<ReliableMessage> ReceiveReliable(const ReliableMessage& message);

  // These functions require a channel number below kCount.

  // Turns off a channel and returns its former content. The former sink may still be in a call.
  Channel TurnOff(uint8_t channel);
  bool HasSink(uint8_t channel) const { return all_[channel].sink != nullptr; }
  void SwapSink(uint8_t channel, std::shared_ptr<ChannelSink>& sink, bool wantsIdle);
  // Returns the channel's sink, or null if there is none. The caller then calls the sink, followed
  // by EndSinkCall.
  std::shared_ptr<ChannelSink> BeginCall(uint8_t channel);
  void EndCall() { called_ = nullptr; }
  // Returns the sink that is being called for this channel, or null. This can be a former sink,
  // which was replaced during the call.
  const ChannelSink* called(uint8_t channel) const {
    return calledChannel_ == channel ? called_ : nullptr;
  }
  enum class Receiver { kNone, kReader, kSink };
  // Handles a received message. Returns kReader if the message was added to the inbox, kSink if the
  // caller must pass it to the sink, or kNone if the channel is off.
  Receiver Receive(uint8_t channel, std::span<const uint8_t> data, uint16_t sequence, Time now);
  Inbox& inbox(uint8_t channel) { return all_[channel].inbox; }
  uint16_t NextSequence(uint8_t channel) { return static_cast<uint16_t>(all_[channel].sent++); }

  // These functions concern all channels.

  // Returns the lowest number of a channel that is off, or a negative error.
  int GetFree() const;
  All TurnAllOff() { return std::exchange(all_, {}); }
  // Return the number of messages on all channels that are on.
  uint32_t CountSent() const { return Count(&Channel::sent); }
  uint32_t CountReceived() const { return Count(&Channel::received); }
  // Returns the reliable messages to send now: all that aren't acknowledged yet, every 50 ms. The
  // result refers to data in the queues, and is valid until a queue changes.
  std::vector<ReliableMessage> RepeatReliable(bool hasRoad, Time now);
  // Returns the channels whose sinks' OnIdle must be called now.
  std::vector<uint8_t> TakeIdle(Time now);
  Time nextIdle() const { return nextIdle_; }
  Time due() const { return std::min(nextReliable_, nextIdle_); }

 private:
  uint32_t Count(uint32_t Channel::*messages) const;

  All all_;
  const ChannelSink* called_ = nullptr;  // the sink that is being called, or null
  uint8_t calledChannel_ = 0;
  Time nextReliable_ = Time::max();
  Time nextIdle_ = Time::max();
  Time lastData_;
};

}  // namespace uidl
