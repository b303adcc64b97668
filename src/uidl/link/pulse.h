// What keeps a session alive: each end lets the other one know that it is there, and notices when that
// one isn't any more.
#pragma once

#include "base/clock.h"
#include "uidl/link/abilities.h"

namespace uidl {

class Pulse {
 public:
  using Time = base::Clock::time_point;
  enum class Beat { kNone, kAlive, kKnock, kOver };  // what there is to be sent, or the end

  Pulse(Role role, std::chrono::seconds silence) : role_(role), silence_(silence) {}

  // The session has its first road.
  void Start(Time now) { start_ = due_ = now; }
  void OnHeard();
  // Once it is due.
  Beat Work(Road road, Time now);
  Time due() const { return due_; }

  // More of it ends the session.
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
