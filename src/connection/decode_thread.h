// The thread "conn_decode" of a connection, which gives each frame to the player when the frame is
// due.
//
// After the page has switched to another device or another view, late events and pictures of the
// previous one must not appear. They are held back in these ways:
// - When the page disconnects from a device, DeviceEventForwarder stops passing on new events and
//   sets a flag. Every report checks this flag just before it is sent.
// - This thread itself sends the pictures and the playback times. It sends them only while no task
//   is waiting, and a disconnect always adds a task.
// - Both checks are made with eventMutex_ locked, so that WaitForCurrentEvent waits for the last
//   event.
// - When the page requests another view of the same device, HoldFrames stops the frames and
//   pictures until the device has carried out the request.
// - When the connection is destroyed, StopEvents prevents all further events.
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

  DecodeThread(long conn, Events& events, FrameIntake& frames);
  ~DecodeThread();  // first runs all waiting tasks

  // Returns whether the calling thread is the decode thread of any connection.
  static bool IsOnDecodeThread();

  void StopEvents() { player_.StopEvents(); }

  // Runs a task on the decode thread, between two frames.
  void PostTask(Task task);

  // Runs a task that reports something about a device. Skips the task if *isCancelled is set by
  // then.
  void PostReport(Task report, std::shared_ptr<const std::atomic<bool>> isCancelled);
  // Waits while a report, a picture or a playback time is being sent to the page.
  void WaitForCurrentEvent() { const std::lock_guard lock(eventMutex_); }

  // Starts a new stream and drops the frame that is waiting from the old one. The result tells
  // whether the player is recording.
  std::future<bool> StartStream(StreamMode mode,
                                base::Clock::time_point requestTime = base::Clock::now());

  bool IsWallMode() const { return player_.IsWallMode(); }

  // Stops processing frames and pictures until ReleaseFrames is called with this hold or a later
  // one. A recording of live video continues. Returns the hold.
  int HoldFrames();
  void ReleaseFrames(int hold);

 private:
  void RunThread();
  bool RunTasks();
  bool WaitForTask(base::Clock::time_point deadline);
  bool HasTask();
  bool AreFramesHeld() const { return releasedHold_ < newestHold_; }

  FrameIntake& frames_;
  std::atomic<int> newestHold_{0};
  std::atomic<int> releasedHold_{0};
  // Locked while a report, a picture or a playback time is being sent.
  std::mutex eventMutex_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Task> tasks_;
  bool isStopping_ = false;

  // Only used by the thread:
  Player player_;
  std::optional<MediaFrame> nextFrame_;  // already read, but not processed yet

  std::thread thread_;
};

}  // namespace connection
