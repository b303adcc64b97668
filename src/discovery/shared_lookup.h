// Caches the results of slow lookups, such as requests to a server.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/clock.h"
#include "base/thread.h"

namespace discovery {

using Stop = std::atomic<bool>;

// Runs lookups on background threads and caches their results by key. When several threads need the
// same key at the same time, only one lookup runs. The type Answer must convert to bool, which is
// false if nothing was found. Any thread may call these functions.
template <class Answer>
class SharedLookup {
 public:
  using Ask = std::function<Answer(const std::string& id, const Stop& stop)>;

  struct Terms {
    // How long a result is used before the lookup is repeated.
    base::milliseconds age;
    // Whether failed lookups are cached too. Otherwise they are repeated at the next call.
    bool keepsFailures = false;
    // Whether the previous result is returned while the lookup is being repeated, and kept if the
    // repeated lookup finds nothing.
    bool handsOutTheLast = false;
  };

  SharedLookup(Terms terms, Ask ask) : terms_(terms), ask_(std::move(ask)) {}
  ~SharedLookup() {
    ending_ = true;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return questions_ == 0; });
  }

  // Returns the cached result, or runs the lookup and waits for its result. Returns an empty answer
  // as soon as one of the stop flags becomes true.
  template <class... Stops>
  Answer Get(const std::string& id, const Stops&... stops) {
    constexpr base::milliseconds kLook{20};
    std::unique_lock lock(mutex_);
    const std::shared_ptr<Entry> entry = AskIfDue(id);
    while (entry->isAsking && !(terms_.handsOutTheLast && entry->answer)) {
      if ((stops || ...)) return {};
      changed_.wait_for(lock, kLook);
    }
    return entry->answer;
  }

  // Returns the cached result without waiting. If there is none or it is too old, also starts a
  // lookup in the background.
  Answer Known(const std::string& id) {
    const std::lock_guard lock(mutex_);
    return AskIfDue(id)->answer;
  }

  void Forget() {
    const std::lock_guard lock(mutex_);
    entries_.clear();
  }

 private:
  struct Entry {
    Answer answer{};
    bool isAsking = false;
    std::optional<base::Clock::time_point> asked;
  };

  // Starts a lookup unless the cached result is still good or a lookup is already running. Must be
  // called with mutex_ locked.
  std::shared_ptr<Entry> AskIfDue(const std::string& id) {
    std::shared_ptr<Entry>& entry = entries_[id];
    if (!entry) entry = std::make_shared<Entry>();
    const auto now = base::Clock::now();
    const bool isGood = entry->asked && now - *entry->asked <= terms_.age &&
                        (entry->answer || terms_.keepsFailures);
    if (entry->isAsking || isGood) return entry;
    if (base::StartDetachedThread("look-up", [this, id, entry] { Run(id, *entry); })) {
      entry->isAsking = true;
      entry->asked = now;
      ++questions_;
    }
    return entry;
  }

  void Run(const std::string& id, Entry& entry) {
    Answer answer = ask_(id, ending_);
    const std::lock_guard lock(mutex_);
    if (answer || !terms_.handsOutTheLast) entry.answer = std::move(answer);
    entry.isAsking = false;
    --questions_;
    changed_.notify_all();
  }

  const Terms terms_;
  const Ask ask_;
  Stop ending_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::map<std::string, std::shared_ptr<Entry>> entries_;
  int questions_ = 0;  // number of lookups that are running
};

}  // namespace discovery
