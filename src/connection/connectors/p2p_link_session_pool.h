// Stores the open sessions of the P2P link SDK, so that several connectors can share a session.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "connection/connectors/p2p_link_session.h"

namespace connection {

// Stores the open sessions, so that connectors to the same device can share a session. A session
// that no connector uses any more stays open for a while, so that the page can reconnect quickly.
// All functions are thread-safe.
class LinkSessionPool {
 public:
  // Returns the only pool of this process, and creates it if necessary. The pool is destroyed
  // together with the last pointer to it.
  static std::shared_ptr<LinkSessionPool> GetShared();

  explicit LinkSessionPool(base::milliseconds idleTime = std::chrono::seconds(30));
  ~LinkSessionPool();  // doesn't wait until the sessions are closed

  // Opens a session that no other connector can share.
  std::shared_ptr<LinkSession> OpenSession(const LinkTarget& target);

  // Returns the shared session with this device. Opens a session if there is none. The caller must
  // call ReleaseSession when it no longer needs the session.
  std::shared_ptr<LinkSession> AcquireSession(const LinkTarget& target);
  void ReleaseSession(const std::shared_ptr<LinkSession>& session);
  // Removes a session that is no longer usable. AcquireSession then opens a new session.
  void RemoveSession(const std::shared_ptr<LinkSession>& session);

 private:
  using Time = base::Clock::time_point;
  struct Entry {
    LinkTarget target;
    std::shared_ptr<LinkSession> session;
    int userCount = 0;
    // When to close the session, or max() while a connector uses it.
    Time closeTime = Time::max();
  };

  Entry* FindEntry(const LinkTarget& target);
  void CloseIdleSessions();

  const base::milliseconds idleTime_;
  std::shared_ptr<p2p_link::LinkLibrary> library_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<Entry> entries_;
  bool isStopping_ = false;
  // Whether the thread that closes idle sessions is running.
  bool isCloserRunning_ = false;

  std::thread closerThread_;
};

}  // namespace connection
