#include "uidl_devices/process_devices.h"

#include <atomic>

#include "uidl.h"

namespace uidl {
namespace {

using std::chrono::seconds;

// There is time: nobody waits for the answer.
constexpr Limits kLimits{.lan = seconds(20), .p2p = seconds(20), .silence = seconds(60)};

std::atomic<_roza_callback_online_s> onlineReceivers[2];  // by their listeners

void Report(const std::string& uid, bool online, unsigned channels, int error) {
  for (const auto& receiver : onlineReceivers) {
    std::string text = uid;
    if (const auto call = receiver.load()) call(text.data(), online, channels, error);
  }
}

}  // namespace

OnlineDevices& ProcessDevices() {
  // Started first, the kit is there until the last device has been left.
  [[maybe_unused]] static const int started = UIDL_Initialize2(0);
  static OnlineDevices devices(
      [](const std::string& uid, const std::atomic<bool>& stop) {
        return Connect(uid, kLimits, stop);
      },
      Report);
  return devices;
}

void ReportProcessDevicesTo(OnlineListener listener, _roza_callback_online_s receiver) {
  onlineReceivers[static_cast<size_t>(listener)] = receiver;
}

std::shared_ptr<OnlineDevice> OpenOwnDevice(const std::string& uid, const Account& account,
                                            milliseconds loginLimit) {
  const std::atomic<bool> stop = false;
  const Connected connected = Connect(uid, kLimits, stop);
  if (connected.result != 0) return nullptr;
  const auto device = std::make_shared<OnlineDevice>(uid, connected.session, std::stop_token());
  return device->LogIn(0, account, loginLimit) == 0 ? device : nullptr;
}

}  // namespace uidl
