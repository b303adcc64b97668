// What other threads want done on the thread that has the GL context.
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

// Any thread puts pictures and tasks in; the main thread takes them out once a paint.
class GlQueue {
 public:
  // onWork: there is something to take out, a window's picture or else (-1) a task. Called on the
  // thread that has put it in.
  explicit GlQueue(std::function<void(int window)> onWork) : onWork_(std::move(onWork)) {}

  // A window takes the pictures of one source, a connection or a player. What comes late from the one
  // before, or for a closed window, is dropped.
  void OpenWindow(int window, long source);
  void CloseWindow(int window);
  // Between these, a player has the window of whatever source is there, until another one is opened.
  void BeginPlayer(int window, long player);
  void EndPlayer(int window, long player);
  bool Takes(int window, long source);

  // The newest picture of a window replaces one that still waits. One without pixels empties it.
  void ShowPicture(int window, long source, const connection::Picture& picture);

  // Runs the task with the next paint and waits for it. False when it hasn't begun within a second, as
  // on the main thread or where that waits for the caller, or when there is no paint any more.
  bool RunAndWait(std::function<void()> task);

  // Main thread: does what was waiting when it was called, and no more, so that no number of
  // cameras can keep the drawing from its turn. A picture that isn't wanted yet goes on waiting, or a
  // newer one in its place. False when there was nothing.
  using PictureCheck = std::function<bool(int window, const connection::Picture&)>;
  bool Drain(const PictureCheck& isWanted,
             const std::function<void(int window, const connection::Picture&)>& show);

  // Nothing is painted any more: whoever waits, and whoever would, goes away empty-handed. Once it
  // has returned, they have.
  void Close();

 private:
  struct Task {
    std::function<void()> run;
    bool done = false;
  };
  struct Slot {
    long source = 0;  // 0: closed
    long player = 0;  // instead of the source, unless 0
    std::optional<connection::Picture> next;

    long Shown() const { return player != 0 ? player : source; }
  };

  const std::function<void(int window)> onWork_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::array<Slot, kWindowCount> slots_;
  std::deque<Task*> tasks_;  // each belongs to the thread that waits for it
  int waiting_ = 0;          // so many threads
  bool closed_ = false;
};
