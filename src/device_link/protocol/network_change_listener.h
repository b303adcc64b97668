// Closes connections over RUX and RDT as soon as the network changes, so that the application
// doesn't have to wait for their timeout. Connections over TCP and reliable UDP stay open. If they
// no longer work on the new network, they end after their timeout.
#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "base/gate.h"

namespace device_link {

// Calls a function when the network changes. A connection keeps one of these objects for as long as
// it is open.
class NetworkChangeListener {
 public:
  // Registers a listener. When the network changes, onNetworkChange has to close the connection and
  // report its loss.
  static std::shared_ptr<NetworkChangeListener> Create(std::function<void()> onNetworkChange);
  // Calls every registered listener on a background thread, and unregisters it.
  static void NotifyOfNetworkChange();

  // Disables the listener. If its function is running, waits until the function has returned.
  void Close() { gate_.CloseAndWaitForCallbacks(); }

 private:
  explicit NetworkChangeListener(std::function<void()> onNetworkChange)
      : onNetworkChange_(std::move(onNetworkChange)) {}

  const std::function<void()> onNetworkChange_;
  base::Gate gate_;
};

}  // namespace device_link
