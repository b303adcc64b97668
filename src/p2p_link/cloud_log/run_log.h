// A log in memory, which can be sent to the maker's log server as a file.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "base/gate.h"

namespace p2p_link {

// Who tells something to the maker's cloud.
struct LogOrigin {
  std::string topic = "client";
  std::string source = "127.0.0.1";
  bool isInCloud = false;  // on a machine in the cloud's own network
};

// Sends one file after the other. What can't be sent is tried again, after a longer and longer
// time. Nothing is sent unless the settings name a server.
class RunLogUploads {
 public:
  explicit RunLogUploads(LogOrigin origin) : origin_(std::move(origin)) {}
  ~RunLogUploads();  // what hasn't been sent yet is lost

  // Doesn't wait. False when there is no server, and when too many files wait for it.
  bool Add(std::string text);

 private:
  void Run();
  bool Send(const std::string& text);

  const LogOrigin origin_;
  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::string> files_;  // guarded by mutex_
  std::thread thread_;
};

// Any thread may call. Nobody who writes ever waits: a line for which the log isn't free is
// dropped.
class RunLog {
 public:
  enum Level { kTrace, kInfo, kWarning, kError, kCritical };
  enum class Result { kDone, kBusy, kFull };
  using Sink = std::function<void(Level, const std::string& line)>;

  // A log of size 0 grows. The sink, if there is one, gets every line.
  RunLog(LogOrigin origin, std::string name, size_t size = 0, Sink sink = {});

  Result Write(uint32_t session, Level level, const std::string& tag, const std::string& message);
  Result Clear();
  std::string text();
  // The text, which stays as it is until it is unlocked. Null when it is locked already.
  const std::string* Lock();
  void Unlock();
  // Once it has returned the sink gets no more, but for the line that it may be in itself.
  void CloseSink() { sinkGate_.Close(); }

 private:
  const LogOrigin origin_;
  const std::string name_;
  const size_t size_;
  const Sink sink_;
  base::Gate sinkGate_;

  std::mutex mutex_;
  // Guarded by mutex_:
  bool isLocked_ = false;
  std::string text_;
};

}  // namespace p2p_link
