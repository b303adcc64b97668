// Joins the fragments in which devices send long answers.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"

namespace connection {

// Joins the fragments of answers from a device. Each answer arrives on its own data channel. A JSON
// answer is complete when all of its brackets are closed; any other answer consists of a single
// fragment. All functions are thread-safe.
class AnswerJoiner {
 public:
  // How long to wait for the next fragment of an answer.
  static constexpr base::milliseconds kFragmentTimeout{1000};

  // Adds a fragment. Returns the complete answer if this was its last fragment, otherwise nullopt.
  std::optional<std::string> JoinAnswerFragment(void* dataChannel, std::string_view fragment,
                                                base::Clock::time_point now);

  // Removes the incomplete answer of a data channel that was closed. Returns the text that has
  // arrived so far, or nullopt if there is none.
  std::optional<std::string> TakePartialAnswer(void* dataChannel);

  // An answer that is incomplete because its next fragment hasn't arrived in time.
  struct Answer {
    void* vcon;
    std::string text;
  };
  std::vector<Answer> TakeOverduePartialAnswers(base::Clock::time_point now);

 private:
  struct PartialAnswer {
    std::string text;
    base::Clock::time_point lastFragmentTime;
  };

  std::mutex mutex_;
  std::map<void*, PartialAnswer> partialAnswers_;  // guarded by mutex_
};

}  // namespace connection
