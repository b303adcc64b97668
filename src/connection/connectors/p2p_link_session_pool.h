// The open sessions of the P2P link SDK, which connectors can share.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "connection/connectors/p2p_link_session.h"

namespace connection {

// Finds the session with a device, so that several connectors can use it. A session whose last user
// has left stays open for a while, so that reconnecting is quick. All functions may be called from
// any thread.
class LinkSessionPool {
 public:
  // Returns the pool that all pages share. The pool is destroyed when nothing uses it any more.
  static std::shared_ptr<LinkSessionPool> GetShared();

  explicit LinkSessionPool(base::milliseconds idleTime = std::chrono::seconds(30));
  ~LinkSessionPool();  // doesn't wait for devices

  // Opens a session that no other connector can share.
  std::shared_ptr<LinkSession> OpenSession(const LinkTarget& target);

  // Returns the shared session with this device, or opens one. Each call must be followed by
  // ReleaseSession.
  std::shared_ptr<LinkSession> AcquireSession(const LinkTarget& target);
  void ReleaseSession(const std::shared_ptr<LinkSession>& session);
  // Removes the session, so that AcquireSession no longer returns it.
  void RemoveSession(const std::shared_ptr<LinkSession>& session);

 private:
  using Time = base::Clock::time_point;
  struct Entry {
    LinkTarget target;
    std::shared_ptr<LinkSession> session;
    int userCount = 0;
    // When to close a session that has no users.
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
