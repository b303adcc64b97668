// What the thread of a player waits for: the time of the next picture, or a wish of its owner.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>

#include "base/clock.h"

namespace media {

class PlayerClock {
 public:
  // --- For the owner, on any thread.
  void Seek(int seconds);  // ends a pause
  void SetPause(bool paused);
  void Stop();

  // --- For the player's thread.
  bool IsStopped() const;
  // The position that the owner has asked for since the last call. The next frame is shown at once
  // then.
  std::optional<int> TakeSeekRequest();
  // Lets the time between the frame before and this one pass, and any pause. Where the frames' own
  // times don't tell it, it is the usual one. False: the owner wants something else.
  bool WaitUntilFrameIsDue(int64_t frameMs, base::milliseconds defaultStep);
  void WaitForSeekOrStop();

 private:
  base::milliseconds AdvanceTo(int64_t frameMs, base::milliseconds defaultStep);

  std::optional<int64_t> frameMs_;  // the newest frame's own time
  uint64_t playbackMs_ = 0;         // where it is shown
  base::Clock::time_point due_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::optional<int> requestedPosition_;
  bool paused_ = false;
  bool stopped_ = false;
};

}  // namespace media
