// Closes connections that stop working when the network changes. Neither the client nor the device
// would notice the change by itself.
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
