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
class LinkDirectory {
 public:
  // Returns the pool that all pages share. The pool is destroyed when nothing uses it any more.
  static std::shared_ptr<LinkDirectory> Shared();

  explicit LinkDirectory(base::milliseconds idleTime = std::chrono::seconds(30));
  ~LinkDirectory();  // doesn't wait for devices

  // Opens a session that no other connector can share.
  std::shared_ptr<LinkSession> Open(const LinkTarget& target);

  // Returns the shared session with this device, or opens one. Each call must be followed by
  // ReleaseSession.
  std::shared_ptr<LinkSession> Join(const LinkTarget& target);
  void Leave(const std::shared_ptr<LinkSession>& session);
  // Removes the session, so that AcquireSession no longer returns it.
  void Forget(const std::shared_ptr<LinkSession>& session);

 private:
  using Time = base::Clock::time_point;
  struct Entry {
    LinkTarget target;
    std::shared_ptr<LinkSession> session;
    int users = 0;
    // When to close a session that has no users.
    Time end = Time::max();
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
  // Whether the thread that closes idle sessions is running.
  bool isClosing_ = false;

  std::thread closer_;
};

}  // namespace connection
