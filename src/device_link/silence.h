// Detects devices that hang. The operating system of such a device still acknowledges the data that
// it receives, so the connection itself never fails.
#pragma once

#include <chrono>

#include "base/clock.h"
#include "base/settings.h"

namespace device_link {

// Used by the thread that receives data from the device. While this thread waits for data, it calls
// IsDeviceResponding once every kCheckInterval.
class Silence {
 public:
  static constexpr std::chrono::seconds kLook{1};

  // Restarts the timeout. Called when data has arrived, and when the device isn't expected to send
  // data.
  void End() {
    patience_ = base::Clock::now() + limit_;
    isAsked_ = false;
  }

  // Returns false if the device hangs. After a timeout without data, each call sends the device a
  // request that every device answers. If no data arrives after that either, the device hangs.
  template <class Ask>
  bool IsBearable(const Ask& ask) {
    const auto now = base::Clock::now();
    if (now >= patience_) {
      if (isAsked_) return false;
      isAsked_ = true;
      patience_ = now + limit_ / 2;
    }
    if (isAsked_) ask();
    return true;
  }

 private:
  const base::milliseconds limit_{base::settings().deviceSilenceMs};
  base::Clock::time_point patience_ = base::Clock::now() + limit_;
  bool isAsked_ = false;
};

}  // namespace device_link
