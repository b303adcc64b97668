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

// Looks up answers by a key, for example the address of a host by its name, and caches them. If
// several threads need the same answer at the same time, they share one lookup. The type Answer
// must convert to bool: false means that nothing was found. Thread-safe.
template <class Answer>
class SharedLookup {
 public:
  using LookUp = std::function<Answer(const std::string& id, const Stop& stop)>;

  struct Options {
    // A cached answer that is older than this is outdated, and the lookup is repeated.
    base::milliseconds maxAge;
    // If true, a lookup that has found nothing isn't repeated before maxAge has passed. If false,
    // the next call repeats it.
    bool cachesFailures = false;
    // If true, an outdated answer is still returned while the lookup is being repeated. It is also
    // kept if the new lookup finds nothing.
    bool returnsStaleAnswers = false;
  };

  SharedLookup(Options options, LookUp lookUp) : options_(options), lookUp_(std::move(lookUp)) {}
  ~SharedLookup() {
    isClosing_ = true;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return runningLookups_ == 0; });
  }

  // Returns the cached answer. If the answer is missing or outdated, starts a lookup and waits for
  // its result. Returns an empty answer when one of the stop flags becomes true.
  template <class... Stops>
  Answer Get(const std::string& key, const Stops&... stops) {
    constexpr base::milliseconds kPollInterval{20};
    std::unique_lock lock(mutex_);
    const std::shared_ptr<Entry> entry = StartLookupIfDue(key);
    while (entry->isLookingUp && !(options_.returnsStaleAnswers && entry->answer)) {
      if ((stops || ...)) return {};
      changed_.wait_for(lock, kPollInterval);
    }
    return entry->answer;
  }

  // Returns the cached answer without waiting, or an empty answer if there is none. If the answer
  // is missing or outdated, also starts a lookup in the background.
  Answer GetCachedOrStartLookup(const std::string& key) {
    const std::lock_guard lock(mutex_);
    return StartLookupIfDue(key)->answer;
  }

  void Clear() {
    const std::lock_guard lock(mutex_);
    entries_.clear();
  }

 private:
  struct Entry {
    Answer answer{};
    bool isLookingUp = false;
    std::optional<base::Clock::time_point> lookupTime;  // start time of the latest lookup
  };

  // Starts a lookup if the cached answer is missing or outdated, unless a lookup for this key is
  // already running. Returns the key's entry. mutex_ must be locked.
  std::shared_ptr<Entry> StartLookupIfDue(const std::string& key) {
    std::shared_ptr<Entry>& entry = entries_[key];
    if (!entry) entry = std::make_shared<Entry>();
    const auto now = base::Clock::now();
    const bool isUpToDate = entry->lookupTime && now - *entry->lookupTime <= options_.maxAge &&
                            (entry->answer || options_.cachesFailures);
    if (entry->isLookingUp || isUpToDate) return entry;
    if (base::StartDetachedThread("look-up", [this, key, entry] { RunLookup(key, *entry); })) {
      entry->isLookingUp = true;
      entry->lookupTime = now;
      ++runningLookups_;
    }
    return entry;
  }

  void RunLookup(const std::string& key, Entry& entry) {
    Answer answer = lookUp_(key, isClosing_);
    const std::lock_guard lock(mutex_);
    if (answer || !options_.returnsStaleAnswers) entry.answer = std::move(answer);
    entry.isLookingUp = false;
    --runningLookups_;
    changed_.notify_all();
  }

  const Options options_;
  const LookUp lookUp_;
  Stop isClosing_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::map<std::string, std::shared_ptr<Entry>> entries_;
  int runningLookups_ = 0;
};

}  // namespace discovery
