// A queue of pictures and tasks from other threads for the main thread, which has the GL context.
#pragma once

#include <array>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>

#include "connection/events.h"
#include "display_api.h"

// Any thread can add pictures and tasks. The main thread processes them before it draws.
class GlQueue {
 public:
  // The queue calls onQueued after something was added, on the thread that has added it. "window"
  // is the window of the new picture, or -1 if a task was added.
  explicit GlQueue(std::function<void(int window)> onQueued) : onQueued_(std::move(onQueued)) {}

  // Sets the connection whose pictures the window shows. Late pictures from the previous connection
  // are dropped. ClearWindowSource makes the window accept only the pictures of a player.
  void SetWindowSource(int window, long source);
  void ClearWindowSource(int window);
  // Makes the window show the pictures of a file player instead of the connection's. This ends with
  // ClearWindowPlayer, or when the window gets a new connection.
  void SetWindowPlayer(int window, long player);
  void ClearWindowPlayer(int window, long player);
  // Returns true if the window currently shows the pictures of this connection or player.
  bool AcceptsPicturesFrom(int window, long source);

  // Adds a picture for a window. It replaces the window's previous picture if that is still queued.
  // A picture without pixels removes the window's picture from the screen.
  void QueuePicture(int window, long source, const connection::Picture& picture);

  // Runs the task on the main thread before the next draw, and waits until it is done. Returns
  // false if the queue is closed, or if the main thread hasn't started the task within a second.
  // The latter always happens if the caller is the main thread, or if the main thread is waiting
  // for the caller.
  bool RunOnMainThreadAndWait(std::function<void()> task);

  // Calls "show" for the queued pictures and runs the queued tasks. Returns false if there was
  // nothing to do. Pictures for which "isWanted" returns false remain in the queue. Whatever is
  // added during the call has to wait for the next call, so that many cameras can't delay the
  // drawing. Only the main thread may call this.
  using PictureCheck = std::function<bool(int window, const connection::Picture&)>;
  bool ProcessQueue(const PictureCheck& isWanted,
                    const std::function<void(int window, const connection::Picture&)>& show);

  // Stops the queue because nothing will be drawn any more. All present and future calls of
  // RunOnMainThreadAndWait return false. Waits until the present calls have returned.
  void Close();

 private:
  struct Task {
    std::function<void()> run;
    bool done = false;
  };
  struct Slot {
    long source = 0;  // the connection that the window shows, or 0 for none
    long player = 0;  // the player that the window shows instead of the connection, or 0
    std::optional<connection::Picture> waitingPicture;

    long CurrentSource() const { return player != 0 ? player : source; }
  };

  const std::function<void(int window)> onQueued_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::array<Slot, kWindowCount> slots_;
  std::deque<Task*> tasks_;  // each task is owned by the thread that is waiting for it
  int waitingThreads_ = 0;   // number of threads that are waiting for a task
  bool closed_ = false;
};
