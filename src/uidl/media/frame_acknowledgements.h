// Sends the device an acknowledgement for each complete frame, and repeats it until the device has
// confirmed it.
#pragma once

#include <map>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_types.h"

namespace uidl {

class FrameAcknowledgements {
 public:
  // `type` is AV_PKT_VIDEO_DONE or AV_PKT_AUDIO_DONE, the type of the messages to send.
  explicit FrameAcknowledgements(AvType type) : type_(type) {}

  // Acknowledges a complete frame. `message` is the message that has completed it. The
  // acknowledgement repeats the time in this message, so that the device can measure the round
  // trip.
  void AcknowledgeFrame(uint32_t frameNumber, const AvMessage& message, Clock::time_point now,
                        Outbox& out) {
    constexpr size_t kMost = 2048;
    constexpr uint16_t kMeasuringVersion = 7;
    const uint16_t time = message.version >= kMeasuringVersion ? message.timeLow : 0;
    out.push_back(MakeMessage(frameNumber, time, message.tag));
    unconfirmed_[frameNumber] = now;
    if (unconfirmed_.size() > kMost) unconfirmed_.erase(unconfirmed_.begin());
  }
  void StopRepeatingAcknowledgement(uint32_t frameNumber) { unconfirmed_.erase(frameNumber); }

  void RepeatUnconfirmedAcknowledgements(uint32_t epoch, milliseconds timeout,
                                         Clock::time_point now, Outbox& out) {
    for (auto& [frame, sent] : unconfirmed_) {
      if (now - sent < timeout) continue;
      out.push_back(MakeMessage(frame, 0, epoch));
      sent = now;
    }
  }
  void Clear() { unconfirmed_.clear(); }

 private:
  std::string MakeMessage(uint32_t frameNumber, uint16_t time, uint32_t epoch) const {
    return MakeAvMessage({.type = type_, .timeLow = time, .tag = epoch},
                         {frameNumber, GetCurrentTimestampMs()});
  }

  const AvType type_;
  // The acknowledgements that the device hasn't confirmed yet: the frame's number, and when its
  // acknowledgement was last sent.
  std::map<uint32_t, Clock::time_point, WrappingLess> unconfirmed_;
};

}  // namespace uidl
