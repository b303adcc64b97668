// All routes to a camera, each with a simulated camera. Tests use them for behaviour that must be
// the same on every route.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <type_traits>
#include <utility>

#include "application.h"
#include "punched_device.h"
#include "rux_device.h"
#include "simulated_cloud.h"
#include "test_devices/camera.h"

namespace device_link {

// Connects to the camera by its address, or through a relay.
template <class Camera>
class TcpRoute {
 public:
  explicit TcpRoute(test_devices::CameraOptions options = {}) : camera_(std::move(options)) {}

  int Connect(Connection& connection) {
    if constexpr (std::is_same_v<Camera, test_devices::RelayCamera>) {
      return connection.ConnectThroughRelay(camera_.port());
    } else {
      return connection.Connect(camera_.port());
    }
  }

 private:
  const Camera camera_;
};

// Connects to the camera by hole punching. The simulated cloud knows only the route that was
// created last, so connect before creating the next one.
class PunchedRoute {
 public:
  int Connect(Connection& connection) {
    static std::atomic<int> count;
    const std::string id = "PUNCHED" + std::to_string(++count);
    return ke_p2p_connect3(connection, id.c_str(), "", 0);
  }

 protected:
  explicit PunchedRoute(test_devices::CameraOptions options) : camera_(std::move(options)) {}

  const test_devices::SoupCamera camera_;
};

class RudpRoute final : public PunchedRoute {
 public:
  explicit RudpRoute(test_devices::CameraOptions options = {}) : PunchedRoute(std::move(options)) {}

 private:
  const PunchedDevice device_{camera_.port(), false, 0};
  const SimulatedCloud cloud_{device_.port(), ""};
};

template <rux::Version kVersion>
class RuxRoute final : public PunchedRoute {
 public:
  explicit RuxRoute(test_devices::CameraOptions options = {}) : PunchedRoute(std::move(options)) {}

 private:
  const RuxDevice device_{camera_.port(), kVersion};
  const SimulatedCloud cloud_{device_.port(), std::to_string(static_cast<int>(kVersion))};
};

using AllRoutes =
    testing::Types<TcpRoute<test_devices::BubbleCamera>, TcpRoute<test_devices::SoupCamera>,
                   TcpRoute<test_devices::RelayCamera>, RudpRoute, RuxRoute<rux::Version::kOne>,
                   RuxRoute<rux::Version::kTwo>>;

template <class Route>
int LogIn(Route& route, Connection& connection) {
  const int result = route.Connect(connection);
  return result == 0 ? ke_p2p_login(connection, "admin", "pw") : result;
}

}  // namespace device_link
