// A thread that runs the streams it is given: their packets, what they have to send, their times and
// their events.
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
#include "rux/core/rules.h"
#include "rux/endpoint/udp_socket.h"

namespace rux {

class CRuxTcp;

// Datagrams of one stream that came in a row from one sender, all but the last of the same size.
struct Arrival {
  std::shared_ptr<UdpSocket> socket;
  sockaddr_in from;
  std::string datagrams;
  size_t each = 0;
};

// Any thread may call, but not the worker Stop.
class Worker {
 public:
  // Once the gate is closed it does nothing.
  explicit Worker(base::Gate& events) : events_(events) {}
  ~Worker() { Stop(); }

  // onExit runs at the thread's end.
  bool Start(std::function<void()> onExit);
  // Closes the streams and waits for the thread.
  void Stop();

  // The stream has something to do; what came for it, if anything.
  void Post(std::shared_ptr<CRuxTcp> stream, Arrival arrival = {});

  // Whether the calling thread is one on which applications hear events, and so must not wait.
  // Others than workers mark themselves.
  static bool IsCurrent() { return current_.has_value(); }
  static void MarkThread(const Worker* worker = nullptr) { current_ = worker; }
  // Whether it can wait for what that worker does: not itself, nor who has marked itself.
  static bool MayWaitFor(const Worker* worker) {
    return !current_ || (*current_ && *current_ != worker);
  }

 private:
  struct Job {
    std::shared_ptr<CRuxTcp> stream;
    Arrival arrival;
  };

  void Run();
  void RunJobs(std::vector<Job>& jobs);
  void RunStream(const std::shared_ptr<CRuxTcp>& stream);
  void RunDue();

  static inline thread_local std::optional<const Worker*> current_;

  base::Gate& events_;

  std::mutex mutex_;
  std::condition_variable hasJobs_;
  // Guarded by mutex_:
  std::vector<Job> jobs_;
  size_t waiting_ = 0;  // bytes of their datagrams
  bool isAsleep_ = false;
  bool stop_ = false;

  // The thread's own:
  std::set<std::pair<Time, std::shared_ptr<CRuxTcp>>> schedule_;
  Outbox outbox_;

  std::thread thread_;
};

}  // namespace rux
