// Answers to slow questions, shared by all who ask the same at the same time.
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

// Whether something was found is the answer's bool.
template <class Answer>
class SharedLookup {
 public:
  using Ask = std::function<Answer(const std::string& id, const Stop& stop)>;

  struct Terms {
    base::milliseconds age;        // the same isn't asked again sooner,
    bool keepsFailures = false;    // unless nothing was found and this is false
    bool handsOutTheLast = false;  // what was found before counts while it is asked again, and when
                                   // nothing is found then
  };

  SharedLookup(Terms terms, Ask ask) : terms_(terms), ask_(std::move(ask)) {}
  ~SharedLookup() {
    ending_ = true;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return questions_ == 0; });
  }

  // The empty answer once one of the stops has become true.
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

  // Asks in the background, and gives what is known by now.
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

  // With mutex_ held:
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
  int questions_ = 0;  // under way
};

}  // namespace discovery
