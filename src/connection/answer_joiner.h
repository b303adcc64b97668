// Answers of devices, which come in pieces where they are long.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"

namespace connection {

// Each answer has a data channel of its own. JSON tells whether there is more to come, unless the
// device cuts it off or writes it in an old character set. For any thread.
class AnswerJoiner {
 public:
  // How long the next piece may take.
  static constexpr base::milliseconds kPatience{1000};

  // The answer, once its last piece is there.
  std::optional<std::string> Add(void* vcon, std::string_view piece, base::Clock::time_point now);

  // No more comes: what there is, if anything.
  std::optional<std::string> End(void* vcon);

  // Those whose next piece doesn't come.
  struct Answer {
    void* vcon;
    std::string text;
  };
  std::vector<Answer> TakeUnfinished(base::Clock::time_point now);

 private:
  struct Begun {
    std::string text;
    base::Clock::time_point last;  // a piece came
  };

  std::mutex mutex_;
  std::map<void*, Begun> begun_;  // guarded by mutex_
};

}  // namespace connection
