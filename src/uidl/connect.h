// Connects to a device by its 20-character id.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "base/clock.h"
#include "uidl/session.h"

namespace uidl {

// How patient a connect is, and its session after it.
struct Limits {
  // For each of these ways; 0 leaves it out.
  base::milliseconds lan{60000};
  base::milliseconds p2p{60000};
  base::milliseconds p2pInTurn{6000};  // where a relay is asked for only afterwards
  base::milliseconds all{0};           // for the whole connect; 0: as long as the ways take
  std::chrono::seconds silence{60};
};

// How a connect goes about it.
struct Manners {
  bool isParallel = true;             // asks for relays while it still punches
  bool sendsProbes = true;            // and guesses ports
  bool asksOneServerAtATime = false;  // to tell the device where to knock
  bool callsAllP2p = false;           // also devices with private addresses
  bool usesOnlyTcpRelays = false;
  bool wakesDevices = false;
  bool needsAdvance = false;  // masters must say that they offer it
};

struct Connected {
  int result;  // 0, or negative
  std::shared_ptr<Session> session;
};

// Returns once the device is connected or can't be, or soon after stop has become true.
Connected Connect(const std::string& uid, const Limits& limits, const std::atomic<bool>& stop);

}  // namespace uidl
