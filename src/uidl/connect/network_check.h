// Tells a machine without a network from servers that are silent.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "base/clock.h"

namespace uidl {

// Connects to well-known hosts, in the background. One that answers is enough.
class NetworkCheck {
 public:
  enum State { kUndecided, kReachable, kUnreachable };

  NetworkCheck(const std::vector<std::string>& hosts, uint16_t port, base::milliseconds limit);
  ~NetworkCheck() { result_->stop = true; }

  State state() const;
  // It may still find one.
  bool isRunning() const { return state() == kUndecided && result_->running > 0; }

 private:
  struct Result {
    std::atomic<bool> stop = false;
    std::atomic<bool> isReachable = false;
    std::atomic<size_t> running = 0;
  };
  const std::shared_ptr<Result> result_ = std::make_shared<Result>();
  const bool hasHosts_;
};

}  // namespace uidl
