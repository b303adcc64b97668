// Decides when a session sends keep-alive messages, and when it ends because no data was received.
#pragma once

#include "base/clock.h"
#include "uidl/link/abilities.h"

namespace uidl {

class Pulse {
 public:
  using Time = base::Clock::time_point;
  // What the session has to do: nothing, send a keep-alive or a punch message, or end.
  enum class Beat { kNone, kAlive, kKnock, kOver };

  Pulse(Role role, std::chrono::seconds silence) : role_(role), silence_(silence) {}

  // Called when the session has its first route.
  void Start(Time now) { start_ = due_ = now; }
  // Called for every message from the peer.
  void OnHeard();
  // Returns what the session has to do now. Call this function whenever nextDueTime is reached.
  Beat Work(Road road, Time now);
  Time due() const { return due_; }

  // Sets after how many seconds without data the session ends.
  void SetSilence(std::chrono::seconds silence) { silence_ = silence; }
  int silentSeconds() const { return silentSeconds_; }

 private:
  const Role role_;
  std::chrono::seconds silence_;
  Time start_;
  Time due_;
  bool isHeard_ = false;
  int silentSeconds_ = 0;
  bool skipsAlive_ = false;
};

}  // namespace uidl
