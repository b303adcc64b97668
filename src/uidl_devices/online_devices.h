#pragma once

#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <set>
#include <stop_token>
#include <string>
#include <vector>

#include "uidl/connect.h"
#include "uidl/media/av_client.h"

namespace uidl {

// Devices that the application asked for: each has a thread that connects, logs in on every channel
// and keeps the session until one side ends it. Any thread may call.
class OnlineDevices {
 public:
  struct Login {
    std::string uid;
    std::string user;
    std::string password;
  };
  using Connector = std::function<Connected(const std::string& uid, const std::atomic<bool>& stop)>;
  // Called on the device's thread once it is online, and when its session has ended.
  using Report =
      std::function<void(const std::string& uid, bool online, unsigned channels, int error)>;

  OnlineDevices(Connector connect, Report report);
  // Leaves every device, without a report.
  ~OnlineDevices();

  // Returns at once. Nothing is reported of a device that can't be reached or refuses the log-in,
  // and of one that is online already.
  void Check(Login login);

 private:
  void Watch(const Login& login);
  std::shared_ptr<Session> ConnectTo(const std::string& uid);
  // Logs in on every channel and gives their number; 0 when that failed.
  unsigned LogIn(const Login& login, const std::shared_ptr<Session>& session,
                 std::deque<AvClient>& channels);

  const Connector connect_;
  const Report report_;
  std::stop_source stop_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::set<std::string> online_;
  std::vector<std::future<void>> watches_;
};

}  // namespace uidl
