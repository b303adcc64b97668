// Answers of HTTP servers, as simple devices and hosts give them.
#pragma once

#include <atomic>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"

namespace base {

struct HttpAnswer {
  int status = 0;
  size_t bodyStart = 0;
  std::optional<size_t> length = {};  // of the body, where the server tells it

  bool IsWhole(std::string_view received) const {
    return length && received.size() - bodyStart >= *length;
  }
};

// Nothing while the head isn't whole. Its lines may end with a bare line feed.
std::optional<HttpAnswer> ReadHttpHead(std::string_view received);

// Reads an answer until it is whole, the server ends the connection or the time is over, and gives
// what there is by then. Ends soon after *stop has become true.
std::string ReceiveHttp(int fd, size_t longest, Clock::time_point deadline,
                        const std::atomic<bool>* stop = nullptr);

}  // namespace base
