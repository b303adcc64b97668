// Searches the local network for devices with a 20-character id. A process runs only one search at
// a time. If an embed requests a search while another search is running, it receives the results of
// the running search.
#pragma once

class DemoInstance;

// Starts a search, or joins the running one. The devices are reported as events on the search's
// thread, three seconds after the search began.
void StartDeviceSearch(DemoInstance& receiver);
// Must be called before an embed is destroyed. Otherwise, a running search would still report its
// devices to this embed.
void RemoveDeviceSearchReceiver(DemoInstance& receiver);
