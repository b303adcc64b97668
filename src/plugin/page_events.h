// What an embed's connections report, as events for the page.
#pragma once

#include "display/display_api.h"

class DemoInstance;

// The handlers for one instance. They run on the connections' threads.
GLES_Callback PageCallbacks(DemoInstance* instance);

// Answers of the online check go to the instance that asked first in this process.
void ListenForOnlineChecks();
void SetOnlineCheckReceiver(DemoInstance* instance);
void ForgetOnlineCheckReceiver(DemoInstance* instance);
