// Finds all devices on the local network.
#pragma once

#include "ke_p2p.h"

// Searches for recorders and cameras. The search takes one second. Afterwards, calls the callback
// once for each device that was found, on the calling thread. Returns 0, or -1 if another thread is
// searching at the moment.
int search_device(void (*callback)(SearchDeviceResult* device, void* user), void* user);
