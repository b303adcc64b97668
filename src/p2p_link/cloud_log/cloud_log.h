// Sends records about links to the cloud log of the SDK's maker.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "p2p_link/cloud_log/credentials.h"
#include "p2p_link/cloud_log/run_log.h"

namespace p2p_link {

// All functions can be called from any thread. Nothing is sent if the settings contain no server
// for the cloud log.
class CloudLog {
 public:
  using Record = std::vector<std::pair<std::string, std::string>>;
  enum class Result { kSent, kNoCredentials, kFailed };

  // Converts a JSON object into a record. Returns nullopt if the string isn't a JSON object, or if
  // the object contains other objects or arrays.
  static std::optional<Record> ParseRecord(const std::string& json);

  explicit CloudLog(LogOrigin origin = {});
  ~CloudLog();  // discards the records that haven't been sent yet

  // Queues the record and returns. A background thread sends the queued records. If the queue is
  // full, the record is dropped.
  void QueueRecord(Record record);
  // Sends the record and waits for the server's response.
  Result SendRecord(const Record& record);
  // Permanently stops sending. A thread that is waiting inside SendRecord returns soon.
  void StopSending();

 private:
  void SendQueuedRecords();
  std::optional<Credentials> WaitForCredentials();

  const LogOrigin origin_;
  std::atomic<bool> stop_{false};
  CredentialStore credentials_{stop_};

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Record> records_;  // guarded by mutex_
  std::thread thread_;
};

}  // namespace p2p_link
