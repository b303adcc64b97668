// Reports to a device's cloud server whether connections to the device succeed, and how much data
// they receive.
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

// Sends reports in the background, one after another. Reports are dropped if they can't be sent, if
// too many newer reports are waiting, or if the process ends first.
class YoraStatistics {
 public:
  enum Event { kConnecting = 20004, kConnectResult = 20005, kConnectionEnded = 20006 };
  struct Report {
    Event event;
    std::string id;       // id of the device
    std::string session;  // a random string, the same in all reports of a client
    std::string result;
  };

  explicit YoraStatistics(RetrieveAddrInfo& addresses) : addresses_(addresses) {}
  ~YoraStatistics();

  // Queues a report and returns immediately. May be called from any thread.
  void AddTask(Report report);

 private:
  void SendQueuedReports();
  void SendReport(const Report& report);

  RetrieveAddrInfo& addresses_;
  std::atomic<bool> stopRequested_ = false;

  std::mutex mutex_;
  std::condition_variable reportAdded_;
  // Guarded by mutex_:
  std::deque<Report> reports_;
  std::thread thread_;  // started by the first report
};

// Tells the device's cloud server when a client connects to the device and disconnects from it.
// Each client has its own ConnectionReporter. All functions may be called from any thread.
class ConnectionReporter {
 public:
  explicit ConnectionReporter(YoraStatistics& statistics);

  void ReportConnecting(const std::string& id);
  void ReportConnected(const std::string& protocol);
  void ReportConnectFailure(bool isDeviceOffline);
  void CountReceivedBytes(size_t bytes) { receivedBytes_ += bytes; }
  // Returns the average rate since the connection was made, in KB/s.
  double GetReceiveRateInKBps();
  // Reports how much data the connection has received. Does nothing if there was no connection.
  void ReportClosed();

 private:
  void AddReport(YoraStatistics::Event event, const std::string& result);

  YoraStatistics& statistics_;
  const std::string session_;
  std::atomic<uint64_t> receivedBytes_ = 0;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::string id_;
  std::optional<base::Clock::time_point> connectedSince_;
};

}  // namespace device_link
