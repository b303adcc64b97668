// Asks an IP camera once a second, over HTTP, whether it sees motion.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "base/clock.h"
#include "base/socket.h"
#include "base/verify_token.h"

namespace device_link::bubble {

// Any thread may call, but not from inside a signal.
class CIpcMotionDetection {
 public:
  // Gets every answer, on a thread of its own.
  using OnSignal = std::function<void(bool motion)>;

  explicit CIpcMotionDetection(OnSignal onSignal) : onSignal_(std::move(onSignal)) {}
  ~CIpcMotionDetection() { stopMotionDetection(); }

  // False when the camera doesn't accept the connection. Otherwise it is asked until
  // stopMotionDetection; a connection that ends meanwhile is made anew.
  bool startMotionDetection(const sockaddr_in& camera, const base::Login& login);
  void stopMotionDetection();

 private:
  void End();
  bool Connect();
  void Run();
  bool Ask();
  bool Reconnect();
  bool WaitUntil(base::Clock::time_point time);

  const OnSignal onSignal_;

  std::mutex startMutex_;  // one start or stop at a time
  // Changed only while the thread doesn't run:
  sockaddr_in camera_{};
  std::string request_;
  std::thread thread_;

  std::mutex mutex_;  // held while the socket is replaced or shut down
  base::Socket socket_;
  std::atomic<bool> stopping_ = false;
  std::condition_variable stopped_;
};

}  // namespace device_link::bubble
