// The devices that are online, as the whole process knows them.
#pragma once

#include "uidl_devices/online_devices.h"

namespace uidl {

// The first call starts the kit.
OnlineDevices& ProcessDevices();

// Who hears of them from now on; may be called before. "uid" is good during the call only.
using OnlineReceiver = void (*)(char* uid, unsigned status, unsigned channels, int error);
void ReportProcessDevicesTo(OnlineReceiver receiver);

// With a session that nobody else uses. Null when the device can't be reached or doesn't let the
// account in.
std::shared_ptr<OnlineDevice> OpenOwnDevice(const std::string& uid, const Account& account,
                                            milliseconds loginLimit);

}  // namespace uidl
