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
  // Used instead of "p2p" if relays are requested only after hole punching has failed.
  base::milliseconds p2pBeforeRelay{6000};
  // How long to wait for a relay.
  base::milliseconds relay{60000};
  // The time limit for the complete attempt to connect. 0 disables this limit.
  base::milliseconds total{0};
  // The session ends when no message has been received from the device for this long.
  std::chrono::seconds session{60};
};

struct ConnectOptions {
  // Request relays while hole punching is still being tried, not only after it has failed.
  bool requestsRelaysWhilePunching = true;
  // Send additional packets that help hole punching. Some of them go to guessed ports of the
  // device.
  bool sendsProbes = true;
  // Ask one server at a time to arrange hole punching, not all servers at once.
  bool usesOneServerAtATime = false;
  // Report every direct route as P2P. Otherwise, a direct route to a private address counts as LAN.
  bool countsPrivateAddressesAsP2p = false;
  bool usesOnlyTcpRelays = false;
  bool wakesDevices = false;
  // Connect only to devices for which the master servers offer the "advance" service.
  bool requiresAdvanceMode = false;
};

struct ConnectResult {
  int result;  // 0 or a negative error
  std::shared_ptr<Session> session;
};

// Connects to a device and waits for the result. To end the wait early, set "stop" to true.
ConnectResult Connect(const std::string& uid, const ConnectTimeouts& timeouts,
                      const std::atomic<bool>& stop);

}  // namespace uidl
