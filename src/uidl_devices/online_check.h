// Whether a device with a 20-character id is online, and how many channels it has.
#pragma once

struct _roza_device_login_s {
  char uid[64];
  char user[64];
  char pwd[64];
};

// Called when a device was found online (status 1, its number of channels) and when its session
// ended (status 0, and how), on a thread of the check's own.
using _roza_callback_online_s = void (*)(char* uid, unsigned status, unsigned channels, int error);

void initCallBack(_roza_callback_online_s callback);
// 0 when the check was started. A device that is known to be online isn't reported again.
int roza_online(_roza_device_login_s* device);
