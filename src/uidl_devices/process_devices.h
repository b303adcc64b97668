// The online devices of this process. The plug-in's pages and the application share them.
#pragma once

#include "roza.h"
#include "uidl_devices/online_devices.h"

namespace uidl {

// Returns the online devices of this process. The first call also initialises the library.
OnlineDevices& GetSharedOnlineDevices();

// There are two callbacks for devices that come online or go offline: one for the plug-in's pages
// and one for the application. Both can be set at any time.
enum class OnlineListener { kPages, kApplication };
void SetOnlineCallback(OnlineListener listener, _roza_callback_online_s callback);

// Opens a separate session with a device, and logs in on channel 0. Returns null if the device
// can't be reached or refuses the account.
std::shared_ptr<OnlineDevice> ConnectWithOwnSession(const std::string& uid, const Account& account,
                                                    milliseconds loginTimeout);

}  // namespace uidl
