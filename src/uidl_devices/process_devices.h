// The online devices of this process, which its pages and the application share.
#pragma once

#include "roza.h"
#include "uidl_devices/online_devices.h"

namespace uidl {

// Returns the online devices. The first call initialises the library.
OnlineDevices& GetProcessDevices();

// Sets the function that is told when a device comes online or goes offline. Pages and the
// application have one each. May be called before GetProcessDevices.
enum class OnlineListener { kPages, kApplication };
void SetOnlineCallback(OnlineListener listener, _roza_callback_online_s callback);

// Opens a separate session with a device, and logs in on channel 0. Returns null if the device
// can't be reached or refuses the account.
std::shared_ptr<OnlineDevice> ConnectWithOwnSession(const std::string& uid, const Account& account,
                                                    milliseconds loginTimeout);

}  // namespace uidl
