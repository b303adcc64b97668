// Which session leads to which device, so that connectors can share it.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "connection/connectors/p2p_link_session.h"

namespace connection {

// A session whose last user has left stays open for a while, so that coming back is quick. Any
// thread may call.
class LinkDirectory {
 public:
  // The one of all pages, which ends when nobody holds it any more.
  static std::shared_ptr<LinkDirectory> Shared();

  explicit LinkDirectory(base::milliseconds idleTime = std::chrono::seconds(30));
  ~LinkDirectory();  // without waiting for a device

  // A session of one's own, which nobody else finds.
  std::shared_ptr<LinkSession> Open(const LinkTarget& target);

  // The session with that device; opens one if there is none. Each call is followed by a Leave.
  std::shared_ptr<LinkSession> Join(const LinkTarget& target);
  void Leave(const std::shared_ptr<LinkSession>& session);
  // Nobody finds the session any more.
  void Forget(const std::shared_ptr<LinkSession>& session);

 private:
  using Time = base::Clock::time_point;
  struct Entry {
    LinkTarget target;
    std::shared_ptr<LinkSession> session;
    int users = 0;
    Time end = Time::max();  // of a session without users
  };

  Entry* Find(const LinkTarget& target);
  void CloseIdle();

  const base::milliseconds idleTime_;
  std::shared_ptr<p2p_link::LinkLibrary> library_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<Entry> entries_;
  bool isEnding_ = false;
  bool isClosing_ = false;  // the thread that closes idle sessions runs

  std::thread closer_;
};

}  // namespace connection
