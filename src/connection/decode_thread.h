// The thread "conn_decode" of a connection. It decodes the frames and shows each picture at the
// right time. When the page switches to other video, PauseProcessing and PostReport keep late
// pictures and events of the previous video from reaching the page.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "connection/frame_intake.h"
#include "connection/player.h"

namespace connection {

class DecodeThread {
 public:
  using Task = std::function<void(Player&)>;

  // Calls onFirstPicture when a stream has shown its first picture. onFirstPicture must not block.
  DecodeThread(long conn, Events& events, FrameIntake& frames,
               std::function<void()> onFirstPicture);
  ~DecodeThread();  // runs all queued tasks before the thread ends

  // Returns whether the calling thread is the decode thread of any connection.
  static bool IsOnDecodeThread();

  void StopSendingEvents() { player_.StopSendingEvents(); }

  // Runs a task on the decode thread, between two frames. The task also runs if the page has
  // disconnected in the meantime, so the page can receive the task's events after the disconnect.
  // To send an event of the device, use PostReport instead.
  void PostTask(Task task);

  // Queues a task that reports an event of a device to the page. The task is skipped if
  // *isCancelled has become true before its turn.
  void PostReport(Task report, std::shared_ptr<const std::atomic<bool>> isCancelled);
  // If a report, a picture or a playback time is being sent to the page, waits until this is done.
  void WaitForRunningEventHandler() { const std::lock_guard lock(eventMutex_); }

  // Prepares the player for a new stream. The returned future becomes ready when this is done. Its
  // value is true if the player is recording.
  std::future<bool> StartStream(StreamMode mode,
                                base::Clock::time_point requestTime = base::Clock::now());

  bool IsWallMode() const { return player_.IsWallMode(); }
  StreamMode GetRunningVideo() const { return player_.GetRunningVideo(); }
  void OnDownloadRequested() { player_.OnDownloadRequested(); }

  // Stops showing pictures and processing frames. Only a recording of live video continues. Returns
  // an id for EndProcessingPause, which ends the pause with this id and all earlier pauses.
  int PauseProcessing();
  void EndProcessingPause(int pauseId);
  bool IsProcessingPaused() const { return endedPauseId_ < newestPauseId_; }
  // Returns whether the current stream can still show its first picture.
  bool IsFirstPictureExpected() const {
    return GetRunningVideo() == StreamMode::kNothing && !IsProcessingPaused();
  }

 private:
  void ProcessFramesUntilStopped();
  bool RunQueuedTasks();
  bool WaitUntilTaskQueued(base::Clock::time_point deadline);
  bool HasTask();

  FrameIntake& frames_;
  const std::function<void()> onFirstPicture_;
  std::atomic<int> newestPauseId_{0};
  std::atomic<int> endedPauseId_{0};
  // Locked while a report, a picture or a playback time is being sent.
  std::mutex eventMutex_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Task> tasks_;
  bool isStopping_ = false;

  // Used only by the decode thread. Other threads call only the thread-safe functions of the
  // player.
  Player player_;
  // The frame that was read last, if it hasn't been processed yet.
  std::optional<MediaFrame> nextFrame_;

  std::thread thread_;
};

}  // namespace connection
