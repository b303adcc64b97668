#include "plugin/search_device.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/thread.h"
#include "base/undying.h"
#include "plugin/instance.h"
#include "plugin/page_events.h"
#include "uidl.h"

namespace {

constexpr int kSearchMs = 3000;
constexpr int kProbePeriodMs = 5000;
constexpr int kMaxDevices = 100;

struct Askers {
  std::mutex mutex;
  // Guarded by mutex:
  std::set<DemoInstance*> waiting;
  bool isSearching = false;
};

// Returns the embeds that receive the found devices. The object is never destroyed, because the
// search's thread can outlive static objects.
Askers& TheAskers() {
  return base::Undying<Askers>();
}

void Search() {
  base::pluginLog(base::kLogDetail, "roza_search_device");
  UIDL_Initialize2(0);
  std::vector<LanSearchInfo2> devices(kMaxDevices);
  const int count = UIDL_Lan_Search2_Ex(devices.data(), kMaxDevices, kSearchMs, kProbePeriodMs);
  if (count < 1) base::pluginLog(base::kLogResult, "search device fail ret : %d", count);
  devices.resize(std::max(count, 0));

  Askers& askers = TheAskers();
  const std::lock_guard lock(askers.mutex);
  for (DemoInstance* asker : askers.waiting) {
    for (const LanSearchInfo2& device : devices) asker->PostEvent(SearchDeviceEvent(device));
  }
  askers.waiting.clear();
  askers.isSearching = false;
}

}  // namespace

void SearchDevices(DemoInstance& asker) {
  Askers& askers = TheAskers();
  {
    const std::lock_guard lock(askers.mutex);
    askers.waiting.insert(&asker);
    if (std::exchange(askers.isSearching, true)) return;
  }
  base::RunInBackground(Search);  // searches on this thread if no other can be started
}

void ForgetDeviceSearch(DemoInstance& asker) {
  Askers& askers = TheAskers();
  const std::lock_guard lock(askers.mutex);
  askers.waiting.erase(&asker);
}
