// When each picture of a stream is shown.
#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"

namespace connection {

// A recording keeps the pace of its time stamps, whatever the speed at which the device sends it; a
// gap in it takes half a second. Live pictures are shown as they come; only those that have piled
// up on the way are spread a little, at about twice their pace, so that the view catches up.
class Pacer {
 public:
  enum class Pace { kLive, kRecording };

  // The first picture is due at once.
  void Restart(Pace pace);

  // For each picture in turn. A time that has passed means at once.
  base::Clock::time_point Due(uint64_t ms, base::Clock::time_point now);

 private:
  Pace pace_ = Pace::kLive;
  std::optional<uint64_t> lastMs_;
  base::Clock::time_point lastDue_;
};

}  // namespace connection
