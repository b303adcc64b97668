// Tells a device that hangs from one that has nothing to send: the system of the first goes on taking
// what is sent, so that the connection itself never ends.
#pragma once

#include <chrono>

#include "base/clock.h"
#include "base/settings.h"

namespace device_link {

// For the thread that receives. It looks again and again while it waits, so that its own pauses don't
// count.
class Silence {
 public:
  static constexpr std::chrono::seconds kLook{1};

  // Something has come, or nothing has to.
  void End() {
    patience_ = base::Clock::now() + limit_;
    isAsked_ = false;
  }

  // Once the device has been silent for too long, asks it something that every one answers, again and
  // again: a question may be left out. False when all stay unanswered.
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
  base::Clock::time_point patience_ = base::Clock::now() + limit_;  // its end
  bool isAsked_ = false;
};

}  // namespace device_link
