// Sends the events of a stream's file transfers to the application.
#pragma once

#include <atomic>
#include <functional>
#include <vector>

#include "rux.h"

namespace rux {

// All functions can be called from any thread. The caller of Deliver must not hold a lock, because
// the application can call the library inside its event callbacks.
class FileEvents {
 public:
  // A list of events that Deliver sends one by one. If the application removes its sink inside an
  // event callback, the remaining events are dropped.
  using PendingEvents = std::vector<std::function<void(IRuxFSink&)>>;

  void SetSink(IRuxFSink* sink) { sink_ = sink; }
  IRuxFSink* sink() const { return sink_; }
  void Deliver(const PendingEvents& events) const {
    for (const auto& event : events) {
      if (IRuxFSink* const sink = sink_) event(*sink);
    }
  }

 private:
  std::atomic<IRuxFSink*> sink_ = nullptr;
};

}  // namespace rux
