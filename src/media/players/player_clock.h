// Tells a player's thread when to show each picture, and passes the requests of the player's owner
// to this thread: seek, pause and stop.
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
  void StopPlayback();

  // --- Called by the player's thread.
  bool IsStopped() const;
  // Returns the position in seconds that the owner wants to seek to, or nullopt if there was no new
  // request since the last call. The first frame after a seek is due immediately.
  std::optional<int> TakeSeekRequest();
  // Waits until it is time to show the frame with the timestamp "frameMs". If the timestamp isn't
  // plausible, shows the frame "defaultStep" after the previous one. Returns false if the frame
  // must not be shown, because the owner wants to seek or stop.
  bool WaitUntilFrameIsDue(int64_t frameMs, base::milliseconds defaultStep);
  void WaitForSeekOrStop();

 private:
  base::milliseconds CalculateFrameDelay(int64_t frameMs, base::milliseconds defaultStep);

  std::optional<int64_t> frameMs_;  // the timestamp of the newest frame
  // The newest frame's time in the video. Differs from its timestamp if several frames have the
  // same timestamp.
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
