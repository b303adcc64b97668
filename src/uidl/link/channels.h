// The channels of a session: who hears what comes on them, what waits to be read, and what is sent until
// it has arrived.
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

// Results are 0 or negative. Channel 0 is on from the start.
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
    bool wasBusy = false;  // since it heard of an idle moment
    Inbox inbox;
    ReliableQueue reliable;
  };
  using All = std::array<Channel, kCount>;

  Channels() { all_[0].isOn = true; }

  // Of any channel, also one that there isn't.

  bool IsOn(uint8_t channel) const { return channel < kCount && all_[channel].isOn; }
  int TurnOn(uint8_t channel);
  int WriteReliable(uint8_t channel, std::span<const uint8_t> data, Time now);
  int DropReliable(uint8_t channel, Time now);
  bool AreReliableSent(uint8_t channel) const;
  // The answer, if there is one. What there is no room for isn't acknowledged, so that it comes again.
  std::optional<ReliableMessage> ReceiveReliable(const ReliableMessage& message);

  // Of one that there is.

  // What was there. Its sink may be in a call yet.
  Channel TurnOff(uint8_t channel);
  bool HasSink(uint8_t channel) const { return all_[channel].sink != nullptr; }
  void SwapSink(uint8_t channel, std::shared_ptr<ChannelSink>& sink, bool wantsIdle);
  // The sink to be called, or null. It counts as called until the end of the call.
  std::shared_ptr<ChannelSink> BeginCall(uint8_t channel);
  void EndCall() { called_ = nullptr; }
  // The channel's that is being called, also once it isn't the channel's any more; or null.
  const ChannelSink* called(uint8_t channel) const {
    return calledChannel_ == channel ? called_ : nullptr;
  }
  enum class Receiver { kNone, kReader, kSink };
  // Whoever a message is for. It waits for a reader; a sink is to be called.
  Receiver Receive(uint8_t channel, std::span<const uint8_t> data, uint16_t sequence, Time now);
  Inbox& inbox(uint8_t channel) { return all_[channel].inbox; }
  uint16_t NextSequence(uint8_t channel) { return static_cast<uint16_t>(all_[channel].sent++); }

  // Of all of them.

  int GetFree() const;  // the lowest one that is off
  All TurnAllOff() { return std::exchange(all_, {}); }
  // Messages on those that are on.
  uint32_t CountSent() const { return Count(&Channel::sent); }
  uint32_t CountReceived() const { return Count(&Channel::received); }
  // What is to be sent reliably now, if there is a road. The data is good until the next call.
  std::vector<ReliableMessage> RepeatReliable(bool hasRoad, Time now);
  // Those that want to hear that nothing more comes.
  std::vector<uint8_t> TakeIdle(Time now);
  Time nextIdle() const { return nextIdle_; }
  Time due() const { return std::min(nextReliable_, nextIdle_); }

 private:
  uint32_t Count(uint32_t Channel::*messages) const;

  All all_;
  const ChannelSink* called_ = nullptr;  // right now
  uint8_t calledChannel_ = 0;
  Time nextReliable_ = Time::max();
  Time nextIdle_ = Time::max();
  Time lastData_;
};

}  // namespace uidl
