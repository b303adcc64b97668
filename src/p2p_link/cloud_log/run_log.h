// A log that is kept in memory and can be sent as a file to the log server of the SDK's maker.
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

// Describes the application that sends records and log files to the servers of the SDK's maker.
struct LogOrigin {
  std::string topic = "client";
  std::string source = "127.0.0.1";
  bool isInCloudNetwork = false;  // true on machines inside the cloud's own network
};

// Sends log files in the background, one after another. If a file can't be sent, tries again after
// a delay, which becomes longer with each failure. Nothing is sent if the settings contain no log
// server.
class RunLogUploader {
 public:
  explicit RunLogUploader(LogOrigin origin) : origin_(std::move(origin)) {}
  ~RunLogUploader();  // discards the files that haven't been sent yet

  // Adds a file to the queue and doesn't wait until it is sent. Returns false if the queue is full
  // or if the settings contain no log server.
  bool QueueLogFile(std::string content);

 private:
  void SendQueuedFiles();
  bool SendLogFile(const std::string& content);

  const LogOrigin origin_;
  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::string> files_;  // guarded by mutex_
  std::thread thread_;
};

// All functions may be called from any thread. Write never waits: if the log is locked or full, the
// line is dropped.
class RunLog {
 public:
  enum Level { kTrace, kInfo, kWarning, kError, kCritical };
  enum class Result { kDone, kBusy, kFull };
  using Sink = std::function<void(Level level, const std::string& line)>;

  // "maxSize" is the maximum size of the log in bytes, or 0 for no limit. The sink receives every
  // line, even if the line is dropped because the log is full or locked.
  RunLog(LogOrigin origin, std::string name, size_t maxSize = 0, Sink sink = {});

  Result Write(uint32_t session, Level level, const std::string& tag, const std::string& message);
  Result Clear();
  std::string text();
  // Locks the log, so that its text doesn't change, and returns the text. Returns null if the log
  // is already locked.
  const std::string* LockAndGetText();
  void Unlock();
  // Stops calling the sink. Waits until a running call of the sink has returned, unless this
  // function is called inside the sink.
  void StopCallingSink() { sinkGate_.CloseAndWaitForCallbacks(); }

 private:
  const LogOrigin origin_;
  const std::string name_;
  const size_t maxSize_;
  const Sink sink_;
  base::Gate sinkGate_;

  std::mutex mutex_;
  // Guarded by mutex_:
  bool isLocked_ = false;
  std::string text_;
};

}  // namespace p2p_link
