#include "plugin/device_search.h"

#include <condition_variable>
#include <mutex>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "plugin/page_events.h"
#include "uidl.h"

namespace {

constexpr std::chrono::seconds kSearchTime{3};
constexpr int kSearchLimitMs = 5000;
constexpr int kMaxDevices = 100;

}  // namespace

void DeviceSearch::Start() {
  Stop();
  thread_ = std::jthread([this](std::stop_token stop) { Run(std::move(stop)); });
}

void DeviceSearch::Stop() {
  if (!thread_.joinable()) return;
  thread_.request_stop();
  thread_.join();
}

void DeviceSearch::Run(std::stop_token stop) {
  base::NameThread("device_search");
  base::pluginLog(base::kLogDetail, "roza_search_device");
  UIDL_Initialize2(0);
  if (const int error = UIDL_Search_Device_Start(kSearchLimitMs, kSearchLimitMs); error != 0) {
    base::pluginLog(base::kLogResult, "search device fail ret : %d", error);
    return;
  }

  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any().wait_for(lock, stop, kSearchTime, [] { return false; });

  std::vector<UIDL_LanSearchResult> devices(kMaxDevices);
  const int count = UIDL_Search_Device_Result(devices.data(), kMaxDevices, 0);
  if (count < 1) base::pluginLog(base::kLogResult, "search device fail ret : %d", count);
  for (int i = 0; i < count && !stop.stop_requested(); ++i) {
    post_(SearchDeviceEvent(devices[i]));
  }
  UIDL_Search_Device_Stop();
}
