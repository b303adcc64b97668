// Delays the connection to a simulated device, as if the device were far away.
#pragma once

#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <thread>

#include "base/clock.h"
#include "base/socket.h"

namespace test_devices {

// Clients connect to port() instead of the device's port. This object forwards everything in both
// directions: new connections, data and disconnects. Each of them reaches the other side after the
// same delay, so their order stays the same.
class DelayedLine {
 public:
  DelayedLine(uint16_t devicePort, base::milliseconds delay);
  ~DelayedLine();

  uint16_t port() const { return port_; }

 private:
  struct Direction;
  struct Event {
    base::Clock::time_point due;
    std::function<void()> action;
  };

  void RunThread();
  void RunDelayed(std::function<void()> action);
  void AcceptClient();
  void ForwardData(Direction& direction);

  const uint16_t devicePort_;
  const base::milliseconds delay_;
  base::Socket listener_;
  uint16_t port_ = 0;

  // Used only by thread_:
  std::list<Direction> directions_;  // two for each connection
  std::deque<Event> events_;

  std::thread thread_;
};

}  // namespace test_devices
