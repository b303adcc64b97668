// A long line to a simulated device on loopback.
#pragma once

#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <thread>

#include "base/clock.h"
#include "base/socket.h"

namespace test_devices {

// Whatever one end does, the other one notices so much later, and in the same order: connects, bytes
// and ends.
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

  // Used by the thread alone:
  std::list<Way> ways_;  // two for each link
  std::deque<Event> events_;

  std::thread thread_;
};

}  // namespace test_devices
