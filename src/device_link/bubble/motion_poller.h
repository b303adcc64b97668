// Asks an IP camera once a second, over HTTP, whether it sees motion.
#pragma once

#include <netinet/in.h>

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "base/tcp_link.h"
#include "base/verify_token.h"

namespace device_link::bubble {

// Any thread may call. From inside a signal the polling may be stopped, but not started.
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
  void Replace(std::shared_ptr<base::TcpLink> link);
  void Run(base::TcpLink& link, const sockaddr_in& camera, const std::string& request);
  bool Ask(base::TcpLink& link, const std::string& request);

  const OnSignal onSignal_;

  std::mutex mutex_;
  std::shared_ptr<base::TcpLink> link_;  // guarded by mutex_
};

}  // namespace device_link::bubble
