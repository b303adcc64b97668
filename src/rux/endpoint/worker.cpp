#include "rux/endpoint/worker.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"
#include "rux/endpoint/stream.h"

namespace rux {
namespace {

// The largest amount of received data that is queued while the application spends time in an event.
// Datagrams beyond this limit are dropped, as if the socket's buffer were full.
constexpr size_t kMostWaiting = 64 << 20;

}  // namespace

bool Worker::Start(std::function<void()> onExit) {
  return base::StartThread(thread_, "rux", [this, onExit = std::move(onExit)] {
    MarkThread(this);
    Run();
    onExit();
  });
}

void Worker::Stop() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  hasJobs_.notify_one();
  if (thread_.joinable()) base::Gate::Join(thread_);
}

void Worker::Post(std::shared_ptr<CRuxTcp> stream, Arrival arrival) {
  bool isAsleep = false;
  {
    const std::lock_guard lock(mutex_);
    const size_t size = arrival.datagrams.size();
    if (stop_ || (size > 0 && waiting_ + size > kMostWaiting)) return;
    waiting_ += size;
    jobs_.push_back({std::move(stream), std::move(arrival)});
    isAsleep = std::exchange(isAsleep_, false);
  }
  if (isAsleep) hasJobs_.notify_one();
}

void Worker::Run() {
  std::vector<Job> jobs;
  std::unique_lock lock(mutex_);
  while (!stop_) {
    const auto isAwake = [this] { return stop_ || !jobs_.empty(); };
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
    events_.RunIfOpen([&] {
      isClosing = false;
      lock.lock();
      jobs.swap(jobs_);
      waiting_ = 0;
      lock.unlock();
      RunJobs(jobs);
      RunDue();
    });
    outbox_.Flush();
    lock.lock();
    if (isClosing) hasJobs_.wait(lock, [this] { return stop_; });
  }
  jobs.swap(jobs_);
  lock.unlock();
  for (const Job& job : jobs) job.stream->End(outbox_);
  for (const auto& [time, stream] : std::exchange(schedule_, {})) stream->End(outbox_);
  outbox_.Flush();
}

void Worker::RunJobs(std::vector<Job>& jobs) {
  for (Job& job : jobs) {
    if (!job.arrival.datagrams.empty()) job.stream->OnArrival(job.arrival, outbox_);
  }
  std::ranges::sort(jobs, {}, &Job::stream);
  const auto doubles = std::ranges::unique(jobs, {}, &Job::stream);
  jobs.erase(doubles.begin(), doubles.end());
  for (const Job& job : jobs) RunStream(job.stream);
  jobs.clear();
}

void Worker::RunStream(const std::shared_ptr<CRuxTcp>& stream) {
  schedule_.erase({stream->nextTime, stream});
  stream->nextTime = stream->Run(outbox_);
  if (stream->nextTime != Time::max()) schedule_.insert({stream->nextTime, stream});
}

void Worker::RunDue() {
  const Time now = base::Clock::now();
  while (!schedule_.empty() && schedule_.begin()->first <= now) {
    RunStream(std::shared_ptr(schedule_.begin()->second));
  }
}

}  // namespace rux
