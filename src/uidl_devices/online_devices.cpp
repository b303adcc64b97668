#include "uidl_devices/online_devices.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/log.h"

namespace uidl {

namespace {

using base::Clock;
using base::pluginLog;
using std::chrono::seconds;

constexpr seconds kLoginLimit{30};
constexpr unsigned kMaxChannels = 32;  // of a session

// Asks the device for its number of channels; 0 when it doesn't say.
unsigned CountChannels(AvClient& client) {
  constexpr uint32_t IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_REQ = 0x0328;
  constexpr uint32_t IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_RESP = 0x0329;
  const Clock::time_point deadline = Clock::now() + kLoginLimit;

  constexpr uint8_t kReserved[4] = {};
  const int error = client.SendIOCtrl(IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_REQ, kReserved, deadline);
  if (error != 0) {
    pluginLog(base::kLogResult,
              "avSendIOCtrl:IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_REQ fail index 0 ret [%d]", error);
    return 0;
  }
  IOCtrl answer;
  while (client.RecvIOCtrl(answer, deadline) == 0) {
    if (answer.type == IOTYPE_USER_IPCAM_GETSUPPORTSTREAM_RESP && answer.data.size() >= 4) {
      return base::ReadLittle32(answer.data.data());
    }
  }
  pluginLog(base::kLogResult, "get channel number fail");
  return 0;
}

}  // namespace

OnlineDevices::OnlineDevices(Connector connect, Report report)
    : connect_(std::move(connect)), report_(std::move(report)) {}

OnlineDevices::~OnlineDevices() {
  stop_.request_stop();
  watches_.clear();  // waits for them
}

void OnlineDevices::Check(Login login) {
  const std::lock_guard lock(mutex_);
  std::erase_if(watches_, [](const std::future<void>& watch) {
    return watch.wait_for(seconds(0)) == std::future_status::ready;
  });
  if (online_.contains(login.uid)) return;
  watches_.push_back(
      std::async(std::launch::async, [this, login = std::move(login)] { Watch(login); }));
}

void OnlineDevices::Watch(const Login& login) {
  base::NameThread("uidl_online");
  const std::shared_ptr<Session> session = ConnectTo(login.uid);
  if (!session) return;
  std::deque<AvClient> channels;
  const unsigned count = LogIn(login, session, channels);
  if (count == 0) return;
  {
    const std::lock_guard lock(mutex_);
    const bool isNew = online_.insert(login.uid).second;
    if (!isNew) return;  // another check was faster
  }
  report_(login.uid, true, count, 0);

  for (IOCtrl unread; channels.front().RecvIOCtrl(unread, AvChannel::kForEver) == 0;) {
  }
  const int end = session->status();
  {
    const std::lock_guard lock(mutex_);
    online_.erase(login.uid);
  }
  if (!stop_.stop_requested()) report_(login.uid, false, count, end);
}

std::shared_ptr<Session> OnlineDevices::ConnectTo(const std::string& uid) {
  std::atomic<bool> stop = false;
  const std::stop_callback forward(stop_.get_token(), [&] { stop = true; });
  const Connected connected = connect_(uid, stop);
  if (connected.result < 0) {
    pluginLog(base::kLogResult, "No connection to device [%s]: %d", uid.c_str(), connected.result);
    return nullptr;
  }
  pluginLog(base::kLogResult, "Device is from [%s] Mode=%s", uid.c_str(),
            connected.session->mode());
  return connected.session;
}

unsigned OnlineDevices::LogIn(const Login& login, const std::shared_ptr<Session>& session,
                              std::deque<AvClient>& channels) {
  const auto logIn = [&](unsigned channel) {
    const int error =
        channels[channel].LogIn(login.user, login.password, Clock::now() + kLoginLimit);
    if (error != 0) {
      pluginLog(base::kLogResult, "chanel %u login fali index %d login->uid=%s", channel, error,
                login.uid.c_str());
    }
    return error == 0;
  };
  channels.emplace_back(session, 0, stop_.get_token());
  if (!logIn(0)) return 0;
  const unsigned count = CountChannels(channels.front());
  if (count > kMaxChannels) {
    pluginLog(base::kLogResult, "Device [%s] has %u channels: more than a session has",
              login.uid.c_str(), count);
    return 0;
  }
  for (unsigned channel = 1; channel < count; ++channel) {
    channels.emplace_back(session, channel, stop_.get_token());
  }
  std::vector<std::future<bool>> logins;
  for (unsigned channel = 1; channel < count; ++channel) {
    logins.push_back(std::async(std::launch::async, logIn, channel));
  }
  const bool allIn = std::ranges::all_of(logins, [](auto& login) { return login.get(); });
  return allIn ? count : 0;
}

}  // namespace uidl
