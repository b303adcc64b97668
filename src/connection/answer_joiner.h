// Joins the answers of devices, which arrive in fragments if they are long.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"

namespace connection {

// Joins the fragments of each answer. Every answer has its own data channel. An answer in JSON
// shows where it ends, unless the device cuts it off or uses an old character set. Then the answer
// ends when no more fragments arrive in time. All functions may be called from any thread.
class AnswerJoiner {
 public:
  // How long to wait for the next fragment of an answer.
  static constexpr base::milliseconds kFragmentTimeout{1000};

  // Adds a fragment. Returns the complete answer if this was its last fragment, otherwise nullopt.
  std::optional<std::string> AddFragment(void* vcon, std::string_view fragment,
                                         base::Clock::time_point now);

  // Removes the answer of a data channel that was closed. Returns the text that has arrived so far,
  // or nullopt if there is none.
  std::optional<std::string> RemoveAnswer(void* vcon);

  // An answer that is incomplete because its next fragment hasn't arrived in time.
  struct Answer {
    void* vcon;
    std::string text;
  };
  std::vector<Answer> TakeTimedOutAnswers(base::Clock::time_point now);

 private:
  struct PartialAnswer {
    std::string text;
    base::Clock::time_point last;  // when the newest fragment arrived
  };

  std::mutex mutex_;
  std::map<void*, PartialAnswer> partialAnswers_;  // guarded by mutex_
};

}  // namespace connection
