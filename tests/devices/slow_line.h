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

// Clients connect to the port of this object, which forwards everything to the device. Connects,
// data and disconnects reach the other side in their original order, each with the same delay.
class SlowLine {
 public:
  SlowLine(uint16_t devicePort, base::milliseconds oneWay);
  ~SlowLine();

  uint16_t port() const { return port_; }

 private:
  struct Way;
  struct Event {
    base::Clock::time_point due;
    std::function<void()> arrive;
  };

  void Run();
  void Later(std::function<void()> arrive);
  void Accept();
  void Read(Way& way);

  const uint16_t devicePort_;
  const base::milliseconds oneWay_;
  base::Socket listener_;
  uint16_t port_ = 0;

  // Used only by thread_:
  std::list<Way> ways_;  // two for each connection
  std::deque<Event> events_;

  std::thread thread_;
};

}  // namespace test_devices
