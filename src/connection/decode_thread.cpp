#include "connection/decode_thread.h"

#include <utility>

using base::Clock;

namespace connection {
namespace {

// How long the decoder's memory is kept after a stream has ended. A user who switches between
// cameras or seeks in a recording needs the memory again immediately.
constexpr base::milliseconds kKeepsMemory{3000};

thread_local bool isDecodeThread = false;

}  // namespace

bool DecodeThread::IsThisOne() {
  return isDecodeThread;
}

DecodeThread::DecodeThread(long conn, Events& events, FrameIntake& frames)
    : frames_(frames), player_(conn, events, frames.reader()), thread_([this] { Run(); }) {}

DecodeThread::~DecodeThread() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  changed_.notify_one();
  frames_.Wake();
  thread_.join();
}

void DecodeThread::Post(Task task) {
  {
    const std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
  }
  changed_.notify_one();
  frames_.Wake();
}

void DecodeThread::PostNews(Task news, std::shared_ptr<const std::atomic<bool>> isLeft) {
  Post([this, news = std::move(news), isLeft = std::move(isLeft)](Player& player) {
    const std::lock_guard lock(telling_);
    if (!*isLeft) news(player);
  });
}

std::future<bool> DecodeThread::BeginStream(Mode mode, Clock::time_point asked) {
  const auto isRecording = std::make_shared<std::promise<bool>>();
  Post([=, this](Player& player) {
    frame_.reset();
    player.BeginStream(mode, asked);
    isRecording->set_value(player.IsRecording());
  });
  return isRecording->get_future();
}

int DecodeThread::Hold() {
  return ++newestHold_;
}

void DecodeThread::Release(int hold) {
  released_ = hold;
  Post([](Player&) {});
}

void DecodeThread::Run() {
  base::NameThread("conn_decode");
  isDecodeThread = true;
  while (RunTasks()) {
    const bool isHeld = IsHeld();
    if (player_.WantsNoFrames() || (isHeld && !player_.RecordsLive())) {
      WaitForTask(Clock::time_point::max());
    } else if (isHeld) {
      if (frame_) player_.TakeUnseen(*frame_);
      frame_ = frames_.Read();
    } else if (const auto due = player_.PictureDue()) {
      if (WaitForTask(*due) || IsHeld()) continue;
      const std::lock_guard lock(telling_);
      if (!HasTask()) player_.ShowPicture();  // a disconnect would have added a task
    } else if (frame_) {
      {
        const std::lock_guard lock(telling_);
        if (HasTask()) continue;
        player_.ReportTime(*frame_);
      }
      player_.Take(*frame_);
      frame_.reset();
    } else if (player_.HasStream()) {
      frame_ = frames_.Read();
    } else if (!WaitForTask(Clock::now() + kKeepsMemory)) {
      player_.GiveBackMemory();
      WaitForTask(Clock::time_point::max());
    }
  }
}

// Runs all waiting tasks. Returns false if the thread has to end.
bool DecodeThread::RunTasks() {
  std::unique_lock lock(mutex_);
  while (!tasks_.empty()) {
    const Task task = std::move(tasks_.front());
    tasks_.pop_front();
    lock.unlock();
    task(player_);
    lock.lock();
  }
  return !stopping_;
}

// Waits for a task. Returns false if there is none at the deadline.
bool DecodeThread::WaitForTask(Clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  return changed_.wait_until(lock, deadline, [&] { return stopping_ || !tasks_.empty(); });
}

// Returns whether a task is waiting. This is faster than WaitForTask with a deadline that has
// passed, which matters during downloads because they have many frames.
bool DecodeThread::HasTask() {
  const std::lock_guard lock(mutex_);
  return stopping_ || !tasks_.empty();
}

}  // namespace connection
