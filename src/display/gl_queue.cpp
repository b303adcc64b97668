/*
 * Keeps one slot per window with at most one waiting picture, and a list of pointers to tasks that
 * live on the stacks of their waiting threads. ProcessQueue takes both out under the mutex, but
 * shows the pictures and runs the tasks without it, so that they can call the queue again. One
 * condition variable announces finished tasks, closing and the departure of waiting threads.
 */
#include "display/gl_queue.h"

#include <utility>
#include <vector>

void GlQueue::SetWindowConnection(int window, long conn) {
  std::lock_guard lock(mutex_);
  slots_[window] = {.conn = conn, .waitingPicture = {}};
}

void GlQueue::ClearWindowConnection(int window) {
  std::lock_guard lock(mutex_);
  // Keeps the player, but drops the waiting picture even if it came from that player.
  slots_[window] = {.player = slots_[window].player, .waitingPicture = {}};
}

void GlQueue::SetWindowPlayer(int window, long player) {
  std::lock_guard lock(mutex_);
  slots_[window].player = player;
}

void GlQueue::ClearWindowPlayer(int window, long player) {
  std::lock_guard lock(mutex_);
  // A late call for a player that was already replaced must not remove its successor.
  if (slots_[window].player == player) slots_[window].player = 0;
}

bool GlQueue::IsWindowShowingVideoOf(int window, long connOrPlayer) {
  std::lock_guard lock(mutex_);
  return slots_[window].GetConnectionOrPlayerHandle() == connOrPlayer;
}

void GlQueue::QueuePicture(int window, long connOrPlayer, const connection::Picture& picture) {
  {
    std::lock_guard lock(mutex_);
    if (slots_[window].GetConnectionOrPlayerHandle() != connOrPlayer) return;
    slots_[window].waitingPicture = picture;
  }
  onQueued_(window);
}

bool GlQueue::RunOnMainThreadAndWait(std::function<void()> run) {
  constexpr std::chrono::seconds kStartTimeout{1};
  Task task{std::move(run)};
  std::unique_lock lock(mutex_);
  if (closed_) return false;
  tasks_.push_back(&task);
  ++waitingThreads_;
  lock.unlock();
  onQueued_(-1);
  lock.lock();
  const auto isFinished = [&] { return task.done || closed_; };
  // After a timeout, erasing the pointer withdraws a task that hasn't started, because the task
  // object ends with this call.
  if (!changed_.wait_for(lock, kStartTimeout, isFinished) && std::erase(tasks_, &task) == 0) {
    // The main thread has already started the task, so wait until it is done.
    changed_.wait(lock, isFinished);
  }
  --waitingThreads_;
  changed_.notify_all();
  return task.done;
}

bool GlQueue::ProcessQueue(const PictureCheck& isWanted,
                           const std::function<void(int, const connection::Picture&)>& show) {
  std::vector<std::pair<int, connection::Picture>> pictures;
  std::deque<Task*> tasks;
  {
    std::lock_guard lock(mutex_);
    for (int window = 0; window < kWindowCount; ++window) {
      auto& next = slots_[window].waitingPicture;
      if (!next || !isWanted(window, *next)) continue;
      // An unwanted picture stays in its slot for a later call, unless a newer one replaces it.
      pictures.emplace_back(window, *std::exchange(next, std::nullopt));
    }
    tasks.swap(tasks_);
  }

  for (const auto& [window, picture] : pictures) show(window, picture);
  for (Task* task : tasks) {
    task->run();
    std::lock_guard lock(mutex_);
    // Once the mutex is released, the waiting thread may return and destroy the task, so nothing
    // may touch it afterwards.
    task->done = true;
    changed_.notify_all();
  }
  return !pictures.empty() || !tasks.empty();
}

void GlQueue::Close() {
  std::unique_lock lock(mutex_);
  closed_ = true;
  changed_.notify_all();
  // Threads that are still leaving RunOnMainThreadAndWait use the mutex and the counter, so the
  // queue must outlast them.
  changed_.wait(lock, [this] { return waitingThreads_ == 0; });
}
