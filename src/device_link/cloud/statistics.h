// Tells a device's cloud server how connections to the device go.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/clock.h"
#include "discovery/retrieve_addr_info.h"

namespace device_link {

// Reports go out in the background, one after another. What can't be sent is dropped, and so are the
// oldest when too many wait, and what waits at the end of the process.
class YoraStatistics {
 public:
  enum Event { kConnecting = 20004, kConnectResult = 20005, kConnectionEnded = 20006 };
  struct Report {
    Event event;
    std::string id;       // the device's
    std::string session;  // the same for all that belongs together
    std::string result;
  };

  explicit YoraStatistics(RetrieveAddrInfo& addresses) : addresses_(addresses) {}
  ~YoraStatistics();

  // Any thread may call. Returns at once.
  void AddTask(Report report);

 private:
  void Run();
  void Send(const Report& report);

  RetrieveAddrInfo& addresses_;
  std::atomic<bool> ending_ = false;

  std::mutex mutex_;
  std::condition_variable added_;
  // Guarded by mutex_:
  std::deque<Report> reports_;
  std::thread thread_;  // runs from the first report on
};

// What one client reports. Its operations may come from any thread.
class ConnectionReport {
 public:
  explicit ConnectionReport(YoraStatistics& statistics);

  void Connecting(const std::string& id);
  void Connected(const std::string& protocol);
  void Failed(bool isOffline);
  void AddReceived(size_t bytes) { received_ += bytes; }
  double ReceiveRate();  // KB/s since the connection stands
  void Closed();         // tells how much came, if there was a connection

 private:
  void Add(YoraStatistics::Event event, const std::string& result);

  YoraStatistics& statistics_;
  const std::string session_;
  std::atomic<uint64_t> received_ = 0;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::string id_;
  std::optional<base::Clock::time_point> connected_;
};

}  // namespace device_link
