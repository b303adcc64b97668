// Passes pictures and tasks from other threads to the main thread, because only this thread can use
// OpenGL.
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

// A queue to which any thread can add pictures and tasks. The main thread processes them before it
// draws.
class GlQueue {
 public:
  // After a picture or a task was added, the queue calls onQueued on the thread that has added it.
  // "window" is the window of the new picture, or -1 for a task.
  explicit GlQueue(std::function<void(int window)> onQueued) : onQueued_(std::move(onQueued)) {}

  // Sets the connection whose pictures the window shows. Pictures of other connections are ignored
  // from now on. ClearWindowConnection makes the window ignore the pictures of all connections.
  void SetWindowConnection(int window, long conn);
  void ClearWindowConnection(int window);
  // Makes the window show the pictures of a file player instead of the connection's pictures. The
  // connection's pictures appear again after ClearWindowPlayer, or when SetWindowConnection is
  // called.
  void SetWindowPlayer(int window, long player);
  void ClearWindowPlayer(int window, long player);
  // Returns true if the window currently shows the pictures of this connection or player.
  bool IsWindowShowingVideoOf(int window, long connOrPlayer);

  // Adds a picture for a window. It replaces the window's previous picture if that is still queued.
  // A picture without pixels removes the current picture from the window. Does nothing if the
  // window shows another connection or player.
  void QueuePicture(int window, long connOrPlayer, const connection::Picture& picture);

  // Runs the task on the main thread before the next redraw, and waits until it is done. Returns
  // false if the queue is closed, or if the main thread hasn't started the task within a second.
  // Always times out on the main thread.
  bool RunOnMainThreadAndWait(std::function<void()> task);

  // Runs the queued tasks, and calls "show" for the queued pictures for which "isWanted" returns
  // true. Returns false if there was nothing to do. Only the main thread may call this function.
  using PictureCheck = std::function<bool(int window, const connection::Picture&)>;
  bool ProcessQueue(const PictureCheck& isWanted,
                    const std::function<void(int window, const connection::Picture&)>& show);

  // Must be called when nothing will be drawn any more. Makes all running and later calls of
  // RunOnMainThreadAndWait return false, and waits until the running calls have returned.
  void Close();

 private:
  struct Task {
    std::function<void()> run;
    bool done = false;
  };
  struct Slot {
    long conn = 0;    // the connection that the window shows, or 0 for none
    long player = 0;  // the player that the window shows instead of the connection, or 0
    std::optional<connection::Picture> waitingPicture;

    long GetConnectionOrPlayerHandle() const { return player != 0 ? player : conn; }
  };

  const std::function<void(int window)> onQueued_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::array<Slot, kWindowCount> slots_;
  std::deque<Task*> tasks_;  // each task is owned by the thread that is waiting for it
  int waitingThreads_ = 0;   // the number of threads in RunOnMainThreadAndWait
  bool closed_ = false;
};
