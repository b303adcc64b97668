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
class NetworkBound {
 public:
  // Registers a listener. When the network changes, onNetworkChange has to close the connection and
  // report its loss.
  static std::shared_ptr<NetworkBound> Create(std::function<void()> lose);
  // Calls every registered listener once, on background threads.
  static void LoseAll();

  // Disables the listener. If its function is running, waits until the function has returned.
  void Close() { gate_.Close(); }

 private:
  explicit NetworkBound(std::function<void()> lose) : lose_(std::move(lose)) {}

  const std::function<void()> lose_;
  base::Gate gate_;
};

}  // namespace device_link
