// Connections that don't survive a change of network, though neither end hears of it.
#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "base/gate.h"

namespace device_link {

// One such connection, as long as anybody holds it.
class NetworkBound {
 public:
  // "lose" ends the connection and reports its loss.
  static std::shared_ptr<NetworkBound> Create(std::function<void()> lose);
  // Has every connection that is still there lose itself, in the background.
  static void LoseAll();

  // From now on it isn't lost any more; waits for a loss that is under way.
  void Close() { gate_.Close(); }

 private:
  explicit NetworkBound(std::function<void()> lose) : lose_(std::move(lose)) {}

  const std::function<void()> lose_;
  base::Gate gate_;
};

}  // namespace device_link
