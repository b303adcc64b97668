// The maker's cloud log: records of what happened on links.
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

// Any thread may call. Nothing is sent unless the settings name a service.
class CloudLog {
 public:
  using Record = std::vector<std::pair<std::string, std::string>>;
  enum class Result { kSent, kNoKeys, kRefused };

  // The members of a JSON object, which hold no others; nothing if it isn't one.
  static std::optional<Record> ReadRecord(const std::string& json);

  explicit CloudLog(LogOrigin origin = {});
  ~CloudLog();  // what hasn't been sent yet is lost

  // Doesn't wait: a thread sends one record after the other.
  void Upload(Record record);
  // Waits for the service, until Stop at the latest.
  Result Send(const Record& record);
  void Stop();

 private:
  void Run();
  std::optional<Credentials> AwaitCredentials();

  const LogOrigin origin_;
  std::atomic<bool> stop_{false};
  CredentialStore credentials_{stop_};

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Record> records_;  // guarded by mutex_
  std::thread thread_;
};

}  // namespace p2p_link
