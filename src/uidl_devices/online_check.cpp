#include "uidl_devices/online_check.h"

#include <algorithm>
#include <atomic>
#include <string>

#include "uidl.h"
#include "uidl_devices/online_devices.h"

namespace {

// There is time: nobody waits for the answer.
constexpr uidl::Limits kLimits{.lan = std::chrono::seconds(20),
                               .p2p = std::chrono::seconds(20),
                               .silence = std::chrono::seconds(60)};

std::atomic<_roza_callback_online_s> onlineCallback = nullptr;

void Report(const std::string& uid, bool online, unsigned channels, int error) {
  std::string text = uid;
  if (const auto callback = onlineCallback.load()) callback(text.data(), online, channels, error);
}

uidl::OnlineDevices& Devices() {
  // Started first, the kit is there until the last device has been left.
  [[maybe_unused]] static const int started = UIDL_Initialize2(0);
  static uidl::OnlineDevices devices(
      [](const std::string& uid, const std::atomic<bool>& stop) {
        return uidl::Connect(uid, kLimits, stop);
      },
      Report);
  return devices;
}

template <size_t Size>
std::string Text(const char (&field)[Size]) {
  return {field, std::find(field, field + Size, '\0')};
}

}  // namespace

void initCallBack(_roza_callback_online_s callback) {
  if (callback) onlineCallback = callback;
}

int roza_online(_roza_device_login_s* device) {
  constexpr int kNoDevice = -2;
  if (!device) return kNoDevice;
  Devices().Check({Text(device->uid), Text(device->user), Text(device->pwd)});
  return 0;
}
