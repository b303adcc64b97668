// Keeps a session open with each online device. All connections to a device share its session.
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

// A device with an open session. All functions are thread-safe.
class OnlineDevice {
 public:
  OnlineDevice(std::string uid, std::shared_ptr<Session> session, std::stop_token stop)
      : uid_(std::move(uid)), session_(std::move(session)), stop_(std::move(stop)) {}

  const std::string& uid() const { return uid_; }
  const std::shared_ptr<Session>& session() const { return session_; }

  // Logs in on a channel. Returns 0 or an error code of av.h.
  int LogIn(int channel, const Account& account, milliseconds timeout);
  // Asks the device how many channels it has. Returns 0 if it doesn't answer.
  unsigned QueryChannelCount();
  unsigned channelCount() const { return channelCount_; }
  // Returns the account of the latest successful log-in.
  Account account() const;

  // Returns the channel with this number, or null if there was no successful log-in on it.
  std::shared_ptr<DeviceChannel> channel(int number) const;
  // Returns the logged-in channel with the highest number, or null if there is none.
  std::shared_ptr<DeviceChannel> anyChannel() const;
  std::vector<std::shared_ptr<DeviceChannel>> channels() const;
  void CloseChannels();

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

// Keeps devices online. Each device has a thread that connects, logs in on all channels, and then
// waits until the session ends. All functions are thread-safe.
class OnlineDevices {
 public:
  struct Login {
    std::string uid;
    std::string user;
    std::string password;
  };
  using Connector =
      std::function<ConnectResult(const std::string& uid, const std::atomic<bool>& stop)>;
  // Called on the device's thread when the device has come online, and again when its session has
  // ended.
  using Report =
      std::function<void(const std::string& uid, bool online, unsigned channels, int error)>;

  OnlineDevices(Connector connect, Report report);
  ~OnlineDevices() { DisconnectAll(); }

  // Disconnects from all devices without calling the report function, and waits for their threads.
  void DisconnectAll();

  // Starts to connect to a device and to log in on all its channels, and returns immediately. Calls
  // the report function only when the device has newly come online and all log-ins have succeeded.
  void StartConnecting(Login login);
  // Connects to a device without logging in, and waits for the result: 0 or a negative error code.
  // Doesn't call the report function.
  int ConnectWithoutLogin(const std::string& uid);

  // Returns the device, or null if it isn't online.
  std::shared_ptr<OnlineDevice> FindOnlineDevice(const std::string& uid) const;
  // Removes this viewer from all devices, so that it gets no more live frames.
  void RemoveViewer(const void* viewer);

 private:
  void KeepDeviceOnline(const Login& login);
  // Adds the device to the online devices, calls onRegistered, and waits until the device's session
  // ends. Returns the session's last status, or nullopt if there is already another session with
  // the device.
  std::optional<int> RegisterUntilSessionEnds(const std::shared_ptr<OnlineDevice>& device,
                                              const std::function<void()>& onRegistered);
  // Returns false if the system can't create a thread.
  bool StartDeviceThread(std::function<void()> threadFunction);
  ConnectResult ConnectTo(const std::string& uid);
  bool LogInToAllChannels(OnlineDevice& device, const Account& account);

  const Connector connect_;
  const Report report_;
  std::stop_source stop_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::map<std::string, std::shared_ptr<OnlineDevice>> online_;
  std::vector<std::future<void>> watches_;
};

}  // namespace uidl
