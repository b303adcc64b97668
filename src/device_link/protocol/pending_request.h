// A request to a device, and its answer. Answers don't say which request they belong to, so only
// one request of each kind can be pending at a time.
#pragma once

#include <mutex>
#include <optional>

namespace device_link {

template <class Answer>
struct PendingRequest {
  std::mutex requestMutex;  // locked by the requesting thread until the answer arrives

  // Guarded by the protocol's mutex:
  std::optional<Answer> answer;
  long ticket = 0;  // number that the answer must repeat; 0 if any answer is accepted
};

}  // namespace device_link
