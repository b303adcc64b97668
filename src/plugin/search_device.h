// Search of the local network for devices with a 20-character id. The process has one search at a
// time: its devices are told to every embed that asks before it is over.
#pragma once

class DemoInstance;

// The devices come as events on the search's own thread, three seconds after the search began.
void SearchDevices(DemoInstance& asker);
// Nothing comes afterwards.
void ForgetDeviceSearch(DemoInstance& asker);
