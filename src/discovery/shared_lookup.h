// Answers to slow questions, shared by all who ask the same at the same time.
#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <string>

#include "base/clock.h"

namespace discovery {

template <class Answer>
class SharedLookup {
 public:
  using Stop = std::atomic<bool>;
  using Ask = std::function<Answer(const std::string& id, const Stop& stop)>;

  // An answer is good for so long.
  SharedLookup(Ask ask, base::milliseconds age) : ask_(std::move(ask)), age_(age) {}
  ~SharedLookup() { ending_ = true; }

  // The empty answer once stop has become true.
  Answer Get(const std::string& id, const Stop& stop) {
    constexpr base::milliseconds kLook{20};
    const std::shared_future<Answer> answer = Question(id);
    while (answer.wait_for(kLook) != std::future_status::ready) {
      if (stop) return {};
    }
    return answer.get();
  }

 private:
  struct Entry {
    std::shared_future<Answer> answer;
    base::Clock::time_point asked;
  };

  std::shared_future<Answer> Question(const std::string& id) {
    const std::lock_guard lock(mutex_);
    Entry& entry = entries_[id];
    const auto now = base::Clock::now();
    const bool pending = entry.answer.valid() &&
                         entry.answer.wait_for(base::milliseconds(0)) != std::future_status::ready;
    if (!pending && (!entry.answer.valid() || now - entry.asked > age_)) {
      entry = {std::async(std::launch::async, [this, id] { return ask_(id, ending_); }), now};
    }
    return entry.answer;
  }

  const Ask ask_;
  const base::milliseconds age_;
  Stop ending_ = false;

  std::mutex mutex_;
  std::map<std::string, Entry> entries_;  // guarded by mutex_; waits for what is pending at its end
};

}  // namespace discovery
