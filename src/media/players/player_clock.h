// Lets a player's thread wait until the next picture is due, or until the player's owner wants to
// seek, pause or stop.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>

#include "base/clock.h"

namespace media {

class PlayerClock {
 public:
  // --- Called by the player's owner, on any thread.
  void Seek(int seconds);  // also ends a pause
  void SetPause(bool paused);
  void Stop();

  // --- Called by the player's thread.
  bool IsStopped() const;
  // Returns the position in seconds that the owner wants to seek to, or nullopt if there was no new
  // request since the last call. After a request, the next frame is due at once.
  std::optional<int> TakeSeekRequest();
  // Waits until a frame is due and the player isn't paused. "frameMs" is the frame's timestamp. If
  // the timestamps don't give a plausible distance to the previous frame, "defaultStep" is used
  // instead. Returns false if the owner wants to seek or stop: the frame must not be shown then.
  bool WaitUntilFrameIsDue(int64_t frameMs, base::milliseconds defaultStep);
  void WaitForSeekOrStop();

 private:
  base::milliseconds AdvanceTo(int64_t frameMs, base::milliseconds defaultStep);

  std::optional<int64_t> frameMs_;  // the timestamp of the newest frame
  // The same timestamp, but increased by the default step for each frame that repeats the previous
  // frame's timestamp.
  uint64_t playbackMs_ = 0;
  base::Clock::time_point due_;  // when to show the newest frame

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::optional<int> requestedPosition_;
  bool paused_ = false;
  bool stopped_ = false;
};

}  // namespace media
