// A camera whose links the link library takes.
#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "iot.h"
#include "test_devices/link_session.h"

// Its id is 12345678. One at a time: a device's links have no user who could tell them apart.
class DeviceEnd {
 public:
  explicit DeviceEnd(test_devices::CameraOptions options = {}, const char* gateway = nullptr);
  ~DeviceEnd();

  // "open IpTcp", "close -101", "error 200 12345678".
  bool WaitFor(std::string_view event, int count = 1) const;
  std::vector<std::string> Events() const { return events_.All(); }

 private:
  struct Peer;

  static iot_link_ops_t Callbacks();
  void Play();

  test_devices::RequestLog events_;

  std::mutex mutex_;
  // Guarded by mutex_:
  test_devices::CameraState state_;
  std::map<iot_link_t*, std::unique_ptr<Peer>> peers_;
  bool stop_ = false;
  std::condition_variable stopped_;

  iot_t* iot_;
  std::thread player_;
};
