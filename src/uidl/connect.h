// Connects to a device by its 20-character id.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "base/clock.h"
#include "uidl/session.h"

namespace uidl {

// Time limits for connecting to a device, and for the session that follows.
struct ConnectTimeouts {
  // How long to search for the device on the local network. 0 disables the search.
  base::milliseconds lan{60000};
  // How long to try hole punching. 0 disables it.
  base::milliseconds p2p{60000};
  // The limit for hole punching when relays are requested only afterwards.
  base::milliseconds p2pBeforeRelay{6000};
  // The limit for the whole connect. With 0, only the limits of the routes count.
  base::milliseconds total{0};
  // The session ends after this time without data from the device.
  std::chrono::seconds session{60};
};

// Options for connecting to a device.
struct ConnectOptions {
  // Request relays while hole punching is still going on, not only afterwards.
  bool requestsRelaysWhilePunching = true;
  // Send additional packets that help to get through routers, and guess ports.
  bool sendsProbes = true;
  // Request hole punches from one server at a time, not from all at once.
  bool usesOneServerAtATime = false;
  // Report a direct route as P2P even if the device has a private address.
  bool countsPrivateAddressesAsP2p = false;
  bool usesOnlyTcpRelays = false;
  bool wakesDevices = false;
  // Use only masters that offer the advance mode.
  bool requiresAdvanceMode = false;
};

struct ConnectResult {
  int result;  // 0 or a negative error
  std::shared_ptr<Session> session;
};

// Connects to a device and waits for the result. Set stop to true to end the wait early.
ConnectResult Connect(const std::string& uid, const ConnectTimeouts& timeouts,
                      const std::atomic<bool>& stop);

}  // namespace uidl
