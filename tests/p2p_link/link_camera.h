// A simulated camera that uses the link library (iot.h) to accept links. The class
// test_devices::LinkCamera doesn't use the library, but implements the protocol itself.
#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "iot.h"
#include "test_devices/link_session.h"

// The camera's id is 12345678. Only one camera can exist at a time, because the callbacks of a
// device get no user pointer that would tell several cameras apart.
class LinkCamera {
 public:
  explicit LinkCamera(test_devices::CameraOptions options = {}, const char* gateway = nullptr);
  ~LinkCamera();

  // Waits for an event such as "open IpTcp", "close -101" or "error 200 12345678".
  bool WaitForEvent(std::string_view event, int count = 1) const;
  std::vector<std::string> Events() const { return events_.GetAll(); }

 private:
  struct Peer;

  static iot_link_ops_t MakeCallbacks();
  void RunPlayThread();

  test_devices::RequestLog events_;

  std::mutex mutex_;
  // Guarded by mutex_:
  test_devices::CameraState state_;
  std::map<iot_link_t*, std::unique_ptr<Peer>> peers_;
  bool stop_ = false;
  std::condition_variable stopped_;

  iot_t* iot_;
  std::thread playThread_;
};
