// An application of the ke_p2p API, which writes down what it hears. One at a time.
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

  // Starts the library, which looks for devices on this machine only, and ends it with every
  // connection that is still open.
  Application();
  ~Application();

  // "connect bubble", "disconnect 5", "login 0", "ptz 0", "channel 0 1 TEXT", "vcon TEXT"
  std::vector<std::string> Events();
  // False when it takes too long.
  bool WaitForEvent(std::string_view event);
  // What has come over vcons, once it is so long; less when that takes too long.
  std::string WaitForVconData(size_t length);
  // Takes the frames that have come, once there are so many; fewer when it takes too long.
  std::vector<Frame> TakeFrames(size_t count);
  void ForgetFrames();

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

// Checks live frames against the clip that the camera plays from its beginning.
void ExpectClip(const std::vector<Application::Frame>& frames, const test_devices::Clip& clip);

// A connection that is closed in the end.
class Connection {
 public:
  Connection() : handle_(ke_p2p_create_p2phandle(nullptr, nullptr)) {}
  ~Connection() { ke_p2p_close(handle_); }

  operator P2PHandle() const { return handle_; }
  int Connect(uint16_t port) { return ke_p2p_connect3(handle_, "", "127.0.0.1", port); }
  // To the device "SIMDEV01", through the relay that the settings name then.
  int ConnectThroughRelay(uint16_t port);

 private:
  const P2PHandle handle_;
};

// Ends the program when the task hangs, since its connection couldn't be closed any more.
void Within(std::chrono::seconds limit, const char* what, const std::function<void()>& task);

}  // namespace device_link
