// A thread that runs some of an endpoint's streams: it handles their received packets, sends their
// packets, runs their timers and calls the event callbacks of the application.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "base/gate.h"
#include "rux/core/version_rules.h"
#include "rux/endpoint/udp_socket.h"

namespace rux {

class CRuxTcp;

// Consecutive datagrams for one stream from the same sender, joined in one string. All but the last
// have the same size.
struct ReceivedDatagrams {
  std::shared_ptr<UdpSocket> socket;
  sockaddr_in from;
  std::string datagrams;
  size_t datagramSize = 0;
};

// All functions can be called from any thread, but a worker's own thread must not call Stop.
class Worker {
 public:
  // The worker runs its streams only while this gate is open.
  explicit Worker(base::Gate& eventGate) : eventGate_(eventGate) {}
  ~Worker() { Stop(); }

  // Starts the thread, which calls "onExit" before it ends. Returns false if it can't be started.
  bool Start(std::function<void()> onExit);
  // Closes the streams and waits until the thread has ended.
  void Stop();

  // Queues a stream for the worker. The worker passes the received datagrams to the stream, if
  // there are any, and then runs the due tasks of the stream.
  void QueueStream(std::shared_ptr<CRuxTcp> stream, ReceivedDatagrams received = {});

  // Returns whether the calling thread runs event callbacks of applications. Such a thread must not
  // wait for a stream to connect. Workers mark their own threads, and other threads must call
  // MarkCurrentThreadAsEventThread.
  static bool IsCalledOnEventThread() { return currentWorker_.has_value(); }
  static void MarkCurrentThreadAsEventThread(const Worker* worker = nullptr) {
    currentWorker_ = worker;
  }
  // Returns whether the calling thread can wait for something that the given worker has to do. A
  // worker can't wait for itself, and event threads that aren't workers can't wait for any worker.
  static bool CanCurrentThreadWaitFor(const Worker* worker) {
    return !currentWorker_ || (*currentWorker_ && *currentWorker_ != worker);
  }

 private:
  struct Job {
    std::shared_ptr<CRuxTcp> stream;
    ReceivedDatagrams received;
  };

  void RunJobsUntilStopped();
  void RunJobs(std::vector<Job>& jobs);
  void RunStreamTasks(const std::shared_ptr<CRuxTcp>& stream);
  void RunStreamsWithDueTasks();

  static inline thread_local std::optional<const Worker*> currentWorker_;

  base::Gate& eventGate_;

  std::mutex mutex_;
  std::condition_variable hasJobs_;
  // Guarded by mutex_:
  std::vector<Job> jobs_;
  size_t queuedBytes_ = 0;  // size of the datagrams in jobs_
  bool isAsleep_ = false;
  bool mustStop_ = false;

  // Used only by the worker's thread:
  std::set<std::pair<Time, std::shared_ptr<CRuxTcp>>> schedule_;
  Outbox outbox_;

  std::thread thread_;
};

}  // namespace rux
