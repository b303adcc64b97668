#include "uidl_devices/process_devices.h"

#include <atomic>
#include <future>

#include "base/thread.h"
#include "uidl.h"

namespace uidl {
namespace {

using std::chrono::seconds;

// The timeouts are long, because most connections are established in the background, where nobody
// waits for them.
constexpr ConnectTimeouts kTimeouts{.lan = seconds(20), .p2p = seconds(20), .session = seconds(60)};

std::atomic<_roza_callback_online_s> onlineCallbacks[2];  // indexed by OnlineListener

void Report(const std::string& uid, bool online, unsigned channels, int error) {
  for (const auto& receiver : onlineCallbacks) {
    std::string text = uid;
    if (const auto call = receiver.load()) call(text.data(), online, channels, error);
  }
}

// Disconnects from the devices when the process exits. Waits for one second at most, because
// disconnecting can't finish if exit() was called inside a callback.
struct DisconnectAtExit {
  ~DisconnectAtExit() {
    constexpr seconds kLongest{1};
    const auto left = std::make_shared<std::promise<void>>();
    const auto over = left->get_future();
    base::RunInBackground([left] {
      GetSharedOnlineDevices().DisconnectAll();
      left->set_value();
    });
    over.wait_for(kLongest);
  }
};

}  // namespace

OnlineDevices& GetSharedOnlineDevices() {
  [[maybe_unused]] static const int started = UIDL_Initialize2(0);
  const auto connect = [](const std::string& uid, const std::atomic<bool>& stop) {
    return Connect(uid, kTimeouts, stop);
  };
  // Never destroyed, because other threads may use the devices until the process has ended.
  static OnlineDevices& devices = *new OnlineDevices(connect, Report);
  static const DisconnectAtExit disconnectAtExit;
  return devices;
}

void SetOnlineCallback(OnlineListener listener, _roza_callback_online_s callback) {
  onlineCallbacks[static_cast<size_t>(listener)] = callback;
}

std::shared_ptr<OnlineDevice> ConnectWithOwnSession(const std::string& uid, const Account& account,
                                                    milliseconds loginTimeout) {
  const std::atomic<bool> stop = false;
  const ConnectResult connected = Connect(uid, kTimeouts, stop);
  if (connected.result != 0) return nullptr;
  const auto device = std::make_shared<OnlineDevice>(uid, connected.session, std::stop_token());
  return device->LogIn(0, account, loginTimeout) == 0 ? device : nullptr;
}

}  // namespace uidl
