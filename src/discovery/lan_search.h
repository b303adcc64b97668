// Lists the devices on the local network.
#pragma once

#include "ke_p2p.h"

// Asks recorders by broadcast and cameras by multicast, and listens for a second. Then the callback
// gets each address once, on the calling thread, in the order of the addresses' texts. The result
// is 0, or -1 when another search is running.
int search_device(void (*callback)(SearchDeviceResult*, void*), void* user);
