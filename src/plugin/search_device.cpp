#include "plugin/search_device.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/thread.h"
#include "plugin/instance.h"
#include "plugin/page_events.h"
#include "uidl.h"

namespace {

constexpr int kSearchDurationMs = 3000;
constexpr int kProbeIntervalMs = 5000;
constexpr int kMaxDevices = 100;

struct SearchReceivers {
  std::mutex mutex;
  // Guarded by mutex:
  std::set<DemoInstance*> instances;
  bool isSearching = false;
};

// Returns the embeds that receive the found devices. The object is never destroyed, because the
// search's thread can outlive static objects.
SearchReceivers& GetSearchReceivers() {
  return base::NeverDestroyedSingleton<SearchReceivers>();
}

void RunSearch() {
  base::pluginLog(base::kLogDetail, "roza_search_device");
  UIDL_Initialize2(0);
  std::vector<LanSearchInfo2> devices(kMaxDevices);
  const int count =
      UIDL_Lan_Search2_Ex(devices.data(), kMaxDevices, kSearchDurationMs, kProbeIntervalMs);
  if (count < 1) base::pluginLog(base::kLogResult, "search device fail ret : %d", count);
  devices.resize(std::max(count, 0));

  SearchReceivers& receivers = GetSearchReceivers();
  const std::lock_guard lock(receivers.mutex);
  for (DemoInstance* receiver : receivers.instances) {
    for (const LanSearchInfo2& device : devices) receiver->PostEvent(MakeDeviceFoundEvent(device));
  }
  receivers.instances.clear();
  receivers.isSearching = false;
}

}  // namespace

void StartDeviceSearch(DemoInstance& receiver) {
  SearchReceivers& receivers = GetSearchReceivers();
  {
    const std::lock_guard lock(receivers.mutex);
    receivers.instances.insert(&receiver);
    if (std::exchange(receivers.isSearching, true)) return;
  }
  // If no thread can be started, this call runs the search itself and returns when it is complete.
  base::RunInBackground(RunSearch);
}

void RemoveDeviceSearchReceiver(DemoInstance& receiver) {
  SearchReceivers& receivers = GetSearchReceivers();
  const std::lock_guard lock(receivers.mutex);
  receivers.instances.erase(&receiver);
}
