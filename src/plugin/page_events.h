// What connections and device searches report, as events for the page.
#pragma once

#include <string>

#include "display_api.h"

class DemoInstance;
struct LanSearchInfo2;

// The handlers for one instance. They run on the connections' threads.
GLES_Callback PageCallbacks(DemoInstance* instance);

std::string SearchDeviceEvent(const LanSearchInfo2& device);

// Answers of the online check go to the instance that asked first in this process.
void CkeckDeviceOnline(char* uid, unsigned status, unsigned channels, int);
void SetOnlineCheckReceiver(DemoInstance* instance);
void ForgetOnlineCheckReceiver(DemoInstance* instance);
