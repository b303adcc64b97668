// Asks an IP camera over HTTP, once a second, whether it detects motion.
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

// All functions may be called from any thread. The callback may stop the polling, but must not
// start it.
class CIpcMotionDetection {
 public:
  // Called with each answer of the camera, on the polling thread.
  using OnMotionState = std::function<void(bool motion)>;

  explicit CIpcMotionDetection(OnMotionState onMotionState)
      : onMotionState_(std::move(onMotionState)) {}
  ~CIpcMotionDetection() { stopMotionDetection(); }

  // Polls the camera until stopMotionDetection is called, and connects again if the connection is
  // lost. Returns false if the camera doesn't accept the first connection.
  bool startMotionDetection(const sockaddr_in& camera, const base::Login& login);
  void stopMotionDetection();

 private:
  void ReplaceLink(std::shared_ptr<base::TcpLink> link);
  void PollUntilClosed(base::TcpLink& link, const sockaddr_in& camera, const std::string& request);
  bool SendPollRequest(base::TcpLink& link, const std::string& request);

  const OnMotionState onMotionState_;

  std::mutex mutex_;
  std::shared_ptr<base::TcpLink> link_;  // guarded by mutex_
};

}  // namespace device_link::bubble
