// Acknowledges received frames to the device, and repeats this until the device has confirmed it.
#pragma once

#include <map>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_order.h"

namespace uidl {

class Confirmations {
 public:
  // The type of the acknowledgements is AV_PKT_VIDEO_DONE or AV_PKT_AUDIO_DONE.
  explicit Confirmations(AvType type) : type_(type) {}

  // Acknowledges a complete frame. `message` is the last message with data of this frame. Its time
  // is returned to the device, which measures the round trip with it.
  void Add(uint32_t frame, const AvMessage& message, Clock::time_point now, Outbox& out) {
    constexpr size_t kMost = 2048;
    constexpr uint16_t kMeasuringVersion = 7;
    const uint16_t time = message.version >= kMeasuringVersion ? message.timeLow : 0;
    out.push_back(Write(frame, time, message.tag));
    waiting_[frame] = now;
    if (waiting_.size() > kMost) waiting_.erase(waiting_.begin());
  }
  void OnConfirmed(uint32_t frame) { waiting_.erase(frame); }

  void Repeat(uint32_t epoch, milliseconds patience, Clock::time_point now, Outbox& out) {
    for (auto& [frame, sent] : waiting_) {
      if (now - sent < patience) continue;
      out.push_back(Write(frame, 0, epoch));
      sent = now;
    }
  }
  void Clear() { waiting_.clear(); }

 private:
  std::string Write(uint32_t frame, uint16_t time, uint32_t epoch) const {
    return WriteAvMessage({.type = type_, .timeLow = time, .tag = epoch}, {frame, AvClock()});
  }

  const AvType type_;
  // For each frame whose acknowledgement isn't confirmed: when that was last sent.
  std::map<uint32_t, Clock::time_point, Earlier> waiting_;
};

}  // namespace uidl
