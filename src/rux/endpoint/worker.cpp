/*
 * Runs streams on one thread, driven by a queue and a schedule. QueueStream adds jobs from any
 * thread. In each round the worker takes the whole queue, passes on received datagrams, runs due
 * tasks, and then flushes the outbox. Each stream's next task time goes into schedule_, which
 * limits how long the worker sleeps.
 */
#include "rux/endpoint/worker.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"
#include "rux/endpoint/stream.h"

namespace rux {
namespace {

// How many bytes of received datagrams can be queued while the worker waits for an event callback
// to return. Further datagrams are dropped, as if the socket's buffer were full.
constexpr size_t kMaxQueuedBytes = 64 << 20;

}  // namespace

bool Worker::Start(std::function<void()> onExit) {
  return base::StartThread(thread_, "rux", [this, onExit = std::move(onExit)] {
    MarkCurrentThreadAsEventThread(this);
    RunJobsUntilStopped();
    onExit();
  });
}

void Worker::Stop() {
  {
    const std::lock_guard lock(mutex_);
    mustStop_ = true;
  }
  hasJobs_.notify_one();
  if (thread_.joinable()) base::Gate::JoinFromCallback(thread_);
}

void Worker::QueueStream(std::shared_ptr<CRuxTcp> stream, ReceivedDatagrams received) {
  bool isAsleep = false;
  {
    const std::lock_guard lock(mutex_);
    const size_t size = received.datagrams.size();
    // The limit applies only to jobs with datagrams, so a full queue never drops a plain request
    // to run a stream.
    if (mustStop_ || (size > 0 && queuedBytes_ + size > kMaxQueuedBytes)) return;
    queuedBytes_ += size;
    jobs_.push_back({std::move(stream), std::move(received)});
    // Only the first job after the worker fell asleep has to wake it.
    isAsleep = std::exchange(isAsleep_, false);
  }
  if (isAsleep) hasJobs_.notify_one();
}

void Worker::RunJobsUntilStopped() {
  std::vector<Job> jobs;
  std::unique_lock lock(mutex_);
  while (!mustStop_) {
    const auto isAwake = [this] { return mustStop_ || !jobs_.empty(); };
    if (!isAwake()) {
      isAsleep_ = true;
      if (schedule_.empty()) {
        hasJobs_.wait(lock, isAwake);
      } else {
        hasJobs_.wait_until(lock, schedule_.begin()->first, isAwake);
      }
      isAsleep_ = false;
    }
    lock.unlock();
    bool isClosing = true;
    eventGate_.RunIfOpen([&] {
      isClosing = false;
      // The mutex is taken only for the swap, so that QueueStream doesn't have to wait for the
      // gate or for callbacks.
      lock.lock();
      jobs.swap(jobs_);
      queuedBytes_ = 0;
      lock.unlock();
      RunJobs(jobs);
      RunStreamsWithDueTasks();
    });
    outbox_.Flush();
    lock.lock();
    if (isClosing) hasJobs_.wait(lock, [this] { return mustStop_; });
  }
  jobs.swap(jobs_);
  lock.unlock();
  // A stream can be in several jobs and in the schedule too, so it can be closed here more than
  // once.
  for (const Job& job : jobs) job.stream->CloseOnWorkerThread(outbox_);
  for (const auto& [time, stream] : std::exchange(schedule_, {}))
    stream->CloseOnWorkerThread(outbox_);
  outbox_.Flush();
}

void Worker::RunJobs(std::vector<Job>& jobs) {
  for (Job& job : jobs) {
    if (!job.received.datagrams.empty()) job.stream->HandleReceivedDatagrams(job.received, outbox_);
  }
  // Sorting comes after the datagrams are handled, because it destroys their order of arrival. It
  // lets jobs for A, B, A run the tasks of A only once.
  std::ranges::sort(jobs, {}, &Job::stream);
  const auto doubles = std::ranges::unique(jobs, {}, &Job::stream);
  jobs.erase(doubles.begin(), doubles.end());
  for (const Job& job : jobs) RunStreamTasks(job.stream);
  jobs.clear();
}

void Worker::RunStreamTasks(const std::shared_ptr<CRuxTcp>& stream) {
  // The old time is part of the key, so the entry must be erased before nextTaskTime changes.
  schedule_.erase({stream->nextTaskTime, stream});
  stream->nextTaskTime = stream->RunDueTasks(outbox_);
  if (stream->nextTaskTime != Time::max()) schedule_.insert({stream->nextTaskTime, stream});
}

void Worker::RunStreamsWithDueTasks() {
  const Time now = base::Clock::now();
  while (!schedule_.empty() && schedule_.begin()->first <= now) {
    // Passes a copy, because RunStreamTasks erases the set's entry while it still uses its
    // argument.
    RunStreamTasks(std::shared_ptr(schedule_.begin()->second));
  }
}

}  // namespace rux
