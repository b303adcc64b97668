// Receives and parses HTTP responses. Doesn't decode responses with chunked transfer encoding.
#pragma once

#include <atomic>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"

namespace base {

struct HttpResponse {
  int status = 0;
  size_t bodyStart = 0;  // position of the body's first byte in the received data
  // The size of the body in bytes. Nullopt if the response has no Content-Length header.
  std::optional<size_t> contentLength = {};

  // Returns whether "received" contains the complete body. Always returns false if
  // contentLength is nullopt, because the end of the body is unknown then.
  bool IsBodyComplete(std::string_view received) const {
    return contentLength && received.size() - bodyStart >= *contentLength;
  }
};

// Parses the status line and the headers. Returns nullopt if they haven't been received completely.
// Lines may end with "\r\n" or with "\n" alone.
std::optional<HttpResponse> ParseHttpHeaders(std::string_view received);

// Receives a response and returns all of its bytes, including the headers. The result is incomplete
// if the connection is closed early, if the response is longer than maxSize, at the deadline, or if
// *stop becomes true.
std::string ReceiveHttpResponse(int fd, size_t maxSize, Clock::time_point deadline,
                                const std::atomic<bool>* stop = nullptr);

}  // namespace base
