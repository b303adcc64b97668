// Detects devices that hang. The operating system of such a device still acknowledges the data that
// it receives, so the connection itself never fails.
#pragma once

#include <chrono>

#include "base/clock.h"
#include "base/settings.h"

namespace device_link {

// Used by the thread that receives data from the device. While this thread waits for data, it calls
// IsDeviceResponding once every kCheckInterval.
class HangDetector {
 public:
  static constexpr std::chrono::seconds kCheckInterval{1};

  // Restarts the timeout. Called when data has arrived, and when the device isn't expected to send
  // data.
  void RestartTimeout() {
    deadline_ = base::Clock::now() + timeout_;
    isSendingRequests_ = false;
  }

  // Returns false if the device no longer responds. If no data has arrived during the timeout,
  // sends a request that every device answers. The device then has another half of the timeout to
  // answer.
  template <class Function>
  bool IsDeviceResponding(const Function& sendTestRequest) {
    const auto now = base::Clock::now();
    if (now >= deadline_) {
      if (isSendingRequests_) return false;
      isSendingRequests_ = true;
      deadline_ = now + timeout_ / 2;
    }
    if (isSendingRequests_) sendTestRequest();
    return true;
  }

 private:
  const base::milliseconds timeout_{base::settings().deviceKeepAliveDelayMs};
  base::Clock::time_point deadline_ = base::Clock::now() + timeout_;
  bool isSendingRequests_ = false;
};

}  // namespace device_link
