// A test application that uses ke_p2p.h and records all events that it receives. Only one can exist
// at a time.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "ke_p2p.h"
#include "test_devices/clip.h"

namespace device_link {

class Application {
 public:
  struct Frame {
    int type;
    std::string data;
    uint64_t timeMs;
    unsigned int width, height;
    unsigned int sampleRate, sampleWidth, channels;
    std::string codec;
  };

  // The constructor initialises the library and limits the search for devices to this machine. The
  // destructor closes the library with all open connections.
  Application();
  ~Application();

  // Returns the events so far, for example "connect bubble", "disconnect 5", "login 0", "ptz 0",
  // "channel 0 1 TEXT" or "vcon TEXT".
  std::vector<std::string> Events();
  // Returns false if the event doesn't occur in time.
  bool WaitForEvent(std::string_view event, int count = 1);
  // Waits until this much data has arrived over vcons and returns it. Returns less data after a
  // timeout.
  std::string WaitForVconData(size_t length);
  // Waits for this many frames, then removes and returns all received frames. Returns fewer frames
  // after a timeout.
  std::vector<Frame> TakeFrames(size_t count);
  void DiscardFrames();

 private:
  void Add(std::string event);

  P2PCallBack callbacks_{};
  std::mutex mutex_;
  std::condition_variable added_;
  // Guarded by mutex_:
  std::vector<std::string> events_;
  std::vector<Frame> frames_;
  std::string vconData_;
};

// Checks that the live frames match the clip, which the camera plays from its beginning. Pass more
// frames than the clip has, so that the test also covers the start of the clip's second round.
void ExpectClip(const std::vector<Application::Frame>& frames, const test_devices::Clip& clip);

// A connection that the destructor closes.
class Connection {
 public:
  Connection() : handle_(ke_p2p_create_p2phandle(nullptr, nullptr)) {}
  ~Connection() { ke_p2p_close(handle_); }

  operator P2PHandle() const { return handle_; }
  int Connect(uint16_t port) { return ke_p2p_connect3(handle_, "", "127.0.0.1", port); }
  // Connects to the device "SIMDEV01" through a relay on this port. Sets the relay in the settings.
  int ConnectThroughRelay(uint16_t port);

 private:
  const P2PHandle handle_;
};

// Runs a task. If it doesn't finish in time, reports a failure and exits the program, because the
// connection that hangs can't be closed.
void RunWithTimeout(std::chrono::seconds timeout, const char* taskName,
                    const std::function<void()>& task);

}  // namespace device_link
