// Decides when to show each picture of a stream.
#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"

namespace connection {

// Calculates when to show each picture. Recordings play at the speed of their time stamps, but long
// gaps are shortened. Live pictures are shown as soon as they arrive, or at about twice the normal
// speed if several arrive together.
class Pacer {
 public:
  enum class Pace { kLive, kRecording };

  // Starts a new stream. Its first picture is shown immediately.
  void StartStream(Pace pace);

  // Returns when to show the next picture. A time in the past means immediately. Must be called
  // once for each picture, in the order of the pictures.
  base::Clock::time_point GetShowTime(uint64_t pictureMs, base::Clock::time_point now);

 private:
  Pace pace_ = Pace::kLive;
  std::optional<uint64_t> lastPictureMs_;
  base::Clock::time_point lastShowTime_;
};

}  // namespace connection
