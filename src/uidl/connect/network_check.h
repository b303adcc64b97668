// Finds out whether this machine has an internet connection. This is checked when no server
// answers.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "base/clock.h"

namespace uidl {

// Tries to connect to several well-known hosts in the background. The network is reachable if at
// least one of them accepts the connection.
class NetworkCheck {
 public:
  enum NetworkState { kUndecided, kReachable, kUnreachable };

  NetworkCheck(const std::vector<std::string>& hosts, uint16_t port, base::milliseconds timeout);
  ~NetworkCheck() { result_->stop = true; }

  NetworkState state() const;
  // Returns whether connection attempts are still running and none of them has succeeded yet.
  bool isRunning() const { return state() == kUndecided && result_->runningCount > 0; }

 private:
  struct Result {
    std::atomic<bool> stop = false;
    std::atomic<bool> isReachable = false;
    std::atomic<size_t> runningCount = 0;
  };
  const std::shared_ptr<Result> result_ = std::make_shared<Result>();
  const bool hasHosts_;
};

}  // namespace uidl
