#include "uidl_devices/online_devices.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/log.h"
#include "base/socket.h"

namespace uidl {
namespace {

using base::pluginLog;
using std::chrono::seconds;

constexpr seconds kLoginTimeout{30};
constexpr unsigned kMaxChannels = 32;  // the most channels that a session can have

}  // namespace

// --- A device

int OnlineDevice::LogIn(int channel, const Account& account, milliseconds timeout) {
  const auto client = std::make_shared<AvClient>(session_, channel, stop_);
  const int error = client->LogIn(account.user, account.password, Clock::now() + timeout);
  if (error != 0) {
    pluginLog(base::kLogResult, "chanel %d login fali index %d login->uid=%s", channel, error,
              uid_.c_str());
    return error;
  }
  const std::lock_guard lock(mutex_);
  channels_[channel] = std::make_shared<DeviceChannel>(channel, client);
  account_ = account;
  return 0;
}

Account OnlineDevice::account() const {
  const std::lock_guard lock(mutex_);
  return account_;
}

unsigned OnlineDevice::QueryChannelCount() {
  constexpr uint32_t IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_REQ = 0x0328;
  constexpr uint32_t IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_RESP = 0x0329;
  const std::shared_ptr<DeviceChannel> first = anyChannel();
  if (!first) return 0;
  const auto deadline = Clock::now() + kLoginTimeout;
  auto [error, message] = first->SendRequest(IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_REQ,
                                             std::string(4, '\0'), kLoginTimeout);
  if (error != 0) {
    pluginLog(base::kLogResult,
              "avSendIOCtrl:IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_REQ fail index 0 ret [%d]", error);
    return 0;
  }
  for (; message; message = first->ReceiveMessage(deadline)) {
    const bool isCount = message->type == IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_RESP;
    if (isCount && message->data.size() >= 4) {
      channelCount_ = base::ReadLittleEndian32(message->data.data());
      return channelCount_;
    }
  }
  pluginLog(base::kLogResult, "get channel number fail");
  return 0;
}

std::shared_ptr<DeviceChannel> OnlineDevice::channel(int number) const {
  const std::lock_guard lock(mutex_);
  const auto found = channels_.find(number);
  return found == channels_.end() ? nullptr : found->second;
}

std::shared_ptr<DeviceChannel> OnlineDevice::anyChannel() const {
  const std::lock_guard lock(mutex_);
  return channels_.empty() ? nullptr : channels_.rbegin()->second;
}

std::vector<std::shared_ptr<DeviceChannel>> OnlineDevice::channels() const {
  const std::lock_guard lock(mutex_);
  std::vector<std::shared_ptr<DeviceChannel>> all;
  for (const auto& [number, channel] : channels_) all.push_back(channel);
  return all;
}

void OnlineDevice::CloseChannels() {
  std::map<int, std::shared_ptr<DeviceChannel>> channels;
  {
    const std::lock_guard lock(mutex_);
    channels.swap(channels_);
  }
  for (const auto& [number, channel] : channels) channel->CloseChannel();
}

// --- All devices

OnlineDevices::OnlineDevices(Connector connect, Report report)
    : connect_(std::move(connect)), report_(std::move(report)) {}

void OnlineDevices::DisconnectAll() {
  stop_.request_stop();
  // Declared before the lock, so that its destructor runs after unlocking. The destructor waits for
  // the threads, which lock the same mutex.
  std::vector<std::future<void>> watches;
  const std::lock_guard lock(mutex_);
  watches.swap(watches_);
}

bool OnlineDevices::StartDeviceThread(std::function<void()> threadFunction) {
  const std::lock_guard lock(mutex_);
  std::erase_if(watches_, [](const std::future<void>& watch) {
    return watch.wait_for(seconds(0)) == std::future_status::ready;
  });
  try {
    watches_.push_back(std::async(std::launch::async, std::move(threadFunction)));
    return true;
  } catch (const std::system_error& error) {
    pluginLog(base::kLogResult, "can't watch another device: %s", error.what());
    return false;
  }
}

void OnlineDevices::StartConnecting(Login login) {
  if (!FindOnlineDevice(login.uid))
    StartDeviceThread([this, login = std::move(login)] { KeepDeviceOnline(login); });
}

void OnlineDevices::KeepDeviceOnline(const Login& login) {
  base::NameCurrentThread("uidl_online");
  const std::shared_ptr<Session> session = ConnectTo(login.uid).session;
  if (!session) return;
  const auto device = std::make_shared<OnlineDevice>(login.uid, session, stop_.get_token());
  if (LogInToAllChannels(*device, {login.user, login.password})) {
    const unsigned channels = device->channelCount();
    const auto end =
        RegisterUntilSessionEnds(device, [&] { report_(login.uid, true, channels, 0); });
    if (end && !stop_.stop_requested()) report_(login.uid, false, channels, *end);
  }
  device->CloseChannels();
}

int OnlineDevices::ConnectWithoutLogin(const std::string& uid) {
  if (FindOnlineDevice(uid)) return 0;
  const ConnectResult connected = ConnectTo(uid);
  if (connected.result != 0) return connected.result;
  const auto device = std::make_shared<OnlineDevice>(uid, connected.session, stop_.get_token());
  std::promise<void> found;
  auto isFound = found.get_future();
  const bool isWatched = StartDeviceThread(
      [this, device, found = std::make_shared<std::promise<void>>(std::move(found))] {
        base::NameCurrentThread("uidl_online");
        if (!RegisterUntilSessionEnds(device, [&] { found->set_value(); })) found->set_value();
        device->CloseChannels();
      });
  if (!isWatched) {
    device->CloseChannels();
    return UIDL_ER_NO_TASK;
  }
  isFound.wait();
  return 0;
}

std::optional<int> OnlineDevices::RegisterUntilSessionEnds(
    const std::shared_ptr<OnlineDevice>& device, const std::function<void()>& onRegistered) {
  struct End {
    std::mutex mutex;
    std::condition_variable_any changed;
    std::optional<int> status;  // guarded by mutex
  };
  {
    const std::lock_guard lock(mutex_);
    if (!online_.try_emplace(device->uid(), device).second) return std::nullopt;
  }
  onRegistered();
  const auto end = std::make_shared<End>();
  device->session()->SetEndCallback([end](SessionStatus status) {
    const std::lock_guard lock(end->mutex);
    end->status = status;
    end->changed.notify_all();
  });
  // Check the status, because the session may have ended before the callback was set.
  int status = device->session()->status();
  if (status == kConnected) {
    std::unique_lock lock(end->mutex);
    end->changed.wait(lock, stop_.get_token(), [&] { return end->status.has_value(); });
    status = end->status.value_or(kConnected);
  }
  const std::lock_guard lock(mutex_);
  online_.erase(device->uid());
  return status;
}

std::shared_ptr<OnlineDevice> OnlineDevices::FindOnlineDevice(const std::string& uid) const {
  const std::lock_guard lock(mutex_);
  const auto found = online_.find(uid);
  return found == online_.end() ? nullptr : found->second;
}

void OnlineDevices::RemoveViewer(const void* viewer) {
  std::vector<std::shared_ptr<OnlineDevice>> devices;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& [uid, device] : online_) devices.push_back(device);
  }
  for (const auto& device : devices) {
    for (const auto& channel : device->channels()) channel->RemoveViewer(viewer);
  }
}

ConnectResult OnlineDevices::ConnectTo(const std::string& uid) {
  std::atomic<bool> stop = false;
  const std::stop_callback forward(stop_.get_token(), [&] { stop = true; });
  ConnectResult connected = connect_(uid, stop);
  if (connected.result < 0) {
    pluginLog(base::kLogResult, "No connection to device [%s]: %d", uid.c_str(), connected.result);
    return connected;
  }
  const sockaddr_in address = connected.session->destination();
  pluginLog(base::kLogResult, "Device is from %s:%d[%s] Mode=%s",
            base::FormatIpAddress(address).c_str(), ntohs(address.sin_port), uid.c_str(),
            connected.session->routeName());
  return connected;
}

// Logs in on all channels. Returns false if a log-in fails or if the number of channels is unknown.
bool OnlineDevices::LogInToAllChannels(OnlineDevice& device, const Account& account) {
  if (device.LogIn(0, account, kLoginTimeout) != 0) return false;
  const unsigned count = device.QueryChannelCount();
  if (count > kMaxChannels) {
    pluginLog(base::kLogResult, "Device [%s] has %u channels: more than a session has",
              device.uid().c_str(), count);
    return false;
  }
  constexpr auto kAsThreadsAllow = std::launch::async | std::launch::deferred;
  std::vector<std::future<int>> logins;
  for (unsigned channel = 1; channel < count; ++channel) {
    logins.push_back(std::async(kAsThreadsAllow, &OnlineDevice::LogIn, &device, channel, account,
                                kLoginTimeout));
  }
  const bool areAllIn = std::ranges::all_of(logins, [](auto& login) { return login.get() == 0; });
  return count > 0 && areAllIn;
}

}  // namespace uidl
