// The devices that are online: each has one session, and a log-in on every channel.
#pragma once

#include <functional>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "uidl/connect.h"
#include "uidl_devices/device_channel.h"

namespace uidl {

struct Account {
  std::string user;
  std::string password;
};

// Any thread may call.
class OnlineDevice {
 public:
  OnlineDevice(std::string uid, std::shared_ptr<Session> session, std::stop_token stop)
      : uid_(std::move(uid)), session_(std::move(session)), stop_(std::move(stop)) {}

  const std::string& uid() const { return uid_; }
  const std::shared_ptr<Session>& session() const { return session_; }

  // 0 once the channel is logged in.
  int LogIn(int channel, const Account& account, milliseconds limit);
  // Asks the device for its number of channels; 0 when it doesn't say.
  unsigned CountChannels();
  unsigned channelCount() const { return channelCount_; }
  // Of the last log-in that succeeded.
  Account account() const;

  // Null if it isn't logged in.
  std::shared_ptr<DeviceChannel> channel(int number) const;
  // The last one that is.
  std::shared_ptr<DeviceChannel> anyChannel() const;
  std::vector<std::shared_ptr<DeviceChannel>> channels() const;
  // Leaves them.
  void End();

 private:
  const std::string uid_;
  const std::shared_ptr<Session> session_;
  const std::stop_token stop_;
  std::atomic<unsigned> channelCount_ = 0;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::map<int, std::shared_ptr<DeviceChannel>> channels_;
  Account account_;
};

// Each device has a thread that connects, logs in on every channel and keeps the session until one
// side ends it. Any thread may call.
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
  ~OnlineDevices() { Leave(); }

  // Leaves every device, without a report, and waits for their threads.
  void Leave();

  // Returns at once. Nothing is reported of a device that can't be reached or refuses the log-in,
  // and of one that is online already.
  void Check(Login login);
  // Waits for a connect without a log-in, and reports nothing. 0 or negative.
  int Connect(const std::string& uid);

  // Null for a device that isn't online.
  std::shared_ptr<OnlineDevice> Find(const std::string& uid) const;
  // That viewer gets no live frames any more, from none of them.
  void Hide(const void* viewer);

 private:
  void Watch(const Login& login);
  // Returns when its session has ended, and how. Until then others find it.
  std::optional<int> Keep(const std::shared_ptr<OnlineDevice>& device,
                          const std::function<void()>& onFound);
  bool Start(std::function<void()> watch);  // false: no thread is left for it
  Connected ConnectTo(const std::string& uid);
  bool LogIn(OnlineDevice& device, const Account& account);

  const Connector connect_;
  const Report report_;
  std::stop_source stop_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::map<std::string, std::shared_ptr<OnlineDevice>> online_;
  std::vector<std::future<void>> watches_;
};

}  // namespace uidl
