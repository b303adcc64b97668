// The devices that are online, as the whole process knows them.
#pragma once

#include "roza.h"
#include "uidl_devices/online_devices.h"

namespace uidl {

// The first call starts the kit.
OnlineDevices& ProcessDevices();

// Who hears of them from now on: pages and an application have a receiver each. May be called before.
enum class OnlineListener { kPages, kApplication };
void ReportProcessDevicesTo(OnlineListener listener, _roza_callback_online_s receiver);

// With a session that nobody else uses. Null when the device can't be reached or doesn't let the
// account in.
std::shared_ptr<OnlineDevice> OpenOwnDevice(const std::string& uid, const Account& account,
                                            milliseconds loginLimit);

}  // namespace uidl
