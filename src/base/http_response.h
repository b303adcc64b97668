// Receives and parses the responses of HTTP servers. Supports only what cameras and simple web
// servers send. Chunked responses aren't decoded.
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
  std::optional<size_t> contentLength =
      {};  // size of the body, if the response has a Content-Length

  // Returns whether the complete body has been received. Always false without a Content-Length.

  bool IsComplete(std::string_view received) const {
    return contentLength && received.size() - bodyStart >= *contentLength;
  }
};

// Parses the status line and the headers. Returns nullopt as long as they aren't complete. Lines
// may end with "\r\n" or with "\n" alone.
std::optional<HttpResponse> ParseHttpHead(std::string_view received);

// Receives a response and returns its bytes, headers included. Stops when the response is complete,
// when maxSize bytes have been received, when the server closes the connection, at the deadline, or
// soon after *stop has become true. The result can therefore be incomplete.
std::string ReceiveHttpResponse(int fd, size_t maxSize, Clock::time_point deadline,
                                const std::atomic<bool>* stop = nullptr);

}  // namespace base
