#include "connection/decode_thread.h"

#include <utility>

using base::Clock;

namespace connection {
namespace {

// How long the decoder's memory is kept after a stream has ended. A user who switches between
// cameras or seeks in a recording needs the memory again immediately.
constexpr base::milliseconds kMemoryReleaseDelay{3000};

thread_local bool isDecodeThread = false;

}  // namespace

bool DecodeThread::IsOnDecodeThread() {
  return isDecodeThread;
}

DecodeThread::DecodeThread(long conn, Events& events, FrameIntake& frames,
                           std::function<void()> onFirstPicture)
    : frames_(frames),
      onFirstPicture_(std::move(onFirstPicture)),
      player_(conn, events, frames.reader()),
      thread_([this] { ProcessFramesUntilStopped(); }) {}

DecodeThread::~DecodeThread() {
  {
    const std::lock_guard lock(mutex_);
    isStopping_ = true;
  }
  changed_.notify_one();
  frames_.WakeReader();
  thread_.join();
}

void DecodeThread::PostTask(Task task) {
  {
    const std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
  }
  changed_.notify_one();
  frames_.WakeReader();
}

void DecodeThread::PostReport(Task report, std::shared_ptr<const std::atomic<bool>> isCancelled) {
  PostTask([this, queuedReport = std::move(report),
            isReportCancelled = std::move(isCancelled)](Player& player) {
    const std::lock_guard lock(eventMutex_);
    if (!*isReportCancelled) queuedReport(player);
  });
}

std::future<bool> DecodeThread::StartStream(StreamMode mode, Clock::time_point requestTime) {
  const auto isRecording = std::make_shared<std::promise<bool>>();
  PostTask([=, this](Player& player) {
    nextFrame_.reset();
    player.StartStream(mode, requestTime);
    isRecording->set_value(player.IsRecording());
  });
  return isRecording->get_future();
}

int DecodeThread::PauseProcessing() {
  return ++newestPauseId_;
}

void DecodeThread::EndProcessingPause(int pauseId) {
  endedPauseId_ = pauseId;
  PostTask([](Player&) {});
}

void DecodeThread::ProcessFramesUntilStopped() {
  base::NameCurrentThread("conn_decode");
  isDecodeThread = true;
  while (RunQueuedTasks()) {
    const bool isPaused = IsProcessingPaused();
    if (player_.IsPlaybackFrozen() || (isPaused && !player_.IsRecordingLiveVideo())) {
      WaitUntilTaskQueued(Clock::time_point::max());
    } else if (isPaused) {
      if (nextFrame_) player_.ProcessFrameWithoutShowing(*nextFrame_);
      nextFrame_ = frames_.ReadFrame();
    } else if (const auto due = player_.GetShowTimeOfPendingPicture()) {
      if (WaitUntilTaskQueued(*due) || IsProcessingPaused()) continue;
      const bool isFirst = GetRunningVideo() == StreamMode::kNothing;
      {
        const std::lock_guard lock(eventMutex_);
        // The page may have disconnected from the device that has sent this picture. A disconnect
        // always queues a task, so show the picture only if no task is queued.
        if (HasTask()) continue;
        player_.ShowPendingPicture();
      }
      if (isFirst) onFirstPicture_();
    } else if (nextFrame_) {
      {
        const std::lock_guard lock(eventMutex_);
        if (HasTask()) continue;
        player_.ReportPlaybackProgress(*nextFrame_);
      }
      player_.ProcessFrame(*nextFrame_);
      nextFrame_.reset();
    } else if (player_.HasStream()) {
      nextFrame_ = frames_.ReadFrame();
    } else if (!WaitUntilTaskQueued(Clock::now() + kMemoryReleaseDelay)) {
      player_.ReleaseDecoderMemory();
      WaitUntilTaskQueued(Clock::time_point::max());
    }
  }
}

// Runs all queued tasks. Returns false if the thread must end.
bool DecodeThread::RunQueuedTasks() {
  std::unique_lock lock(mutex_);
  while (!tasks_.empty()) {
    const Task task = std::move(tasks_.front());
    tasks_.pop_front();
    lock.unlock();
    task(player_);
    lock.lock();
  }
  return !isStopping_;
}

// Waits until a task is queued. Returns false if the deadline passes first.
bool DecodeThread::WaitUntilTaskQueued(Clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  return changed_.wait_until(lock, deadline, [&] { return isStopping_ || !tasks_.empty(); });
}

// Returns whether a task is queued. This function is called for every frame of a download, so it
// avoids WaitUntilTaskQueued, which is slower.
bool DecodeThread::HasTask() {
  const std::lock_guard lock(mutex_);
  return isStopping_ || !tasks_.empty();
}

}  // namespace connection
