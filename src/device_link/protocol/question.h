// A question to a device. Answers don't tell which one they belong to, so there is one at a time.
#pragma once

#include <mutex>
#include <optional>

namespace device_link {

template <class Answer>
struct Question {
  std::mutex turn;  // held by whoever asks, until the answer is there

  // Guarded by the protocol's mutex:
  std::optional<Answer> answer;
  long ticket = 0;  // what the answer has to repeat, for questions that have one
};

}  // namespace device_link
