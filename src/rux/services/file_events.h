// What an application hears of a stream's files.
#pragma once

#include <atomic>
#include <functional>
#include <vector>

#include "rux.h"

namespace rux {

// From any thread, without a lock held.
class FileEvents {
 public:
  // One event each, since the application may end the sink in any.
  using Reports = std::vector<std::function<void(IRuxFSink&)>>;

  void SetSink(IRuxFSink* sink) { sink_ = sink; }
  IRuxFSink* sink() const { return sink_; }
  void Tell(const Reports& reports) const {
    for (const auto& report : reports) {
      if (IRuxFSink* const sink = sink_) report(*sink);
    }
  }

 private:
  std::atomic<IRuxFSink*> sink_ = nullptr;
};

}  // namespace rux
