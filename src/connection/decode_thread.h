// The thread "conn_decode" of a connection: brings frames to the player, at their time.
//
// A device's late words and pictures mustn't be taken for what the page has gone on to. What keeps
// them back:
// - Whoever leaves a device cuts its line (DeviceLine), so that nothing new comes, and marks it as
//   left. Each piece of news looks at that mark just before it is told.
// - A picture and a recording's time come from this thread itself. They are told only while no task
//   waits, and leaving a device posts one.
// - Both looks are taken with telling_ held, so that WaitForNews waits for the last word.
// - While the device stays the same, a hold leaves frames and pictures alone, from the page's
//   request for another view until the device has carried it out.
// - At the connection's own end Silence lets no event begin, whatever waits.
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
  ~DecodeThread();  // does the tasks that wait first

  static bool IsThisOne();  // the calling thread is a connection's

  void Silence() { player_.Silence(); }

  // Does something between two frames.
  void Post(Task task);

  // The same with what a device tells, unless it has been left by then.
  void PostNews(Task news, std::shared_ptr<const std::atomic<bool>> isLeft);
  // Waits for news, a picture or a recording's time that is being told.
  void WaitForNews() { const std::lock_guard lock(telling_); }

  // A new stream begins: what waits of the old one is dropped. When that is done, it tells whether
  // the player is recording.
  std::future<bool> BeginStream(Mode mode, base::Clock::time_point asked = base::Clock::now());

  bool IsWallMode() const { return player_.IsWallMode(); }

  // Leaves frames and waiting pictures alone, from now on until Release gets this hold or a later
  // one. Only a recording of live video goes on.
  int Hold();
  void Release(int hold);

 private:
  void Run();
  bool RunTasks();
  bool WaitForTask(base::Clock::time_point deadline);
  bool HasTask();
  bool IsHeld() const { return released_ < newestHold_; }

  FrameIntake& frames_;
  std::atomic<int> newestHold_{0};
  std::atomic<int> released_{0};
  std::mutex telling_;  // held while news, a picture or a recording's time is told

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Task> tasks_;
  bool stopping_ = false;

  // Of the thread alone:
  Player player_;
  std::optional<MediaFrame> frame_;  // read and not yet taken

  std::thread thread_;
};

}  // namespace connection
