#include "connection/connectors/p2p_link_session_pool.h"

#include <algorithm>

#include "base/never_destroyed_singleton.h"
#include "base/thread.h"
#include "connection/environment.h"
#include "p2p_link/link_library.h"

namespace connection {

std::shared_ptr<void> KeepIdleSessionsOpen() {
  return LinkSessionPool::GetShared();
}

std::shared_ptr<LinkSessionPool> LinkSessionPool::GetShared() {
  static std::mutex mutex;
  auto& current = base::NeverDestroyedSingleton<std::weak_ptr<LinkSessionPool>>();
  const std::lock_guard lock(mutex);
  std::shared_ptr<LinkSessionPool> shared = current.lock();
  if (!shared) current = shared = std::make_shared<LinkSessionPool>();
  return shared;
}

LinkSessionPool::LinkSessionPool(base::milliseconds idleTime)
    : idleTime_(idleTime), library_(std::make_shared<p2p_link::LinkLibrary>()) {}

LinkSessionPool::~LinkSessionPool() {
  {
    const std::lock_guard lock(mutex_);
    isStopping_ = true;
  }
  changed_.notify_all();
  if (closerThread_.joinable()) closerThread_.join();
  entries_.clear();
  // Destroy the library in the background, because its threads take a moment to end.
  base::RunInBackground([library = std::move(library_)] {});
}

std::shared_ptr<LinkSession> LinkSessionPool::OpenSession(const LinkTarget& target) {
  return LinkSession::Open(target, library_);
}

std::shared_ptr<LinkSession> LinkSessionPool::AcquireSession(const LinkTarget& target) {
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [](const Entry& entry) { return !entry.session->isUsable(); });
  Entry* entry = FindEntry(target);
  if (!entry)
    entry = &entries_.emplace_back(Entry{.target = target, .session = OpenSession(target)});
  ++entry->userCount;
  entry->closeTime = Time::max();
  return entry->session;
}

// Returns the entry for this device: the one with the same id or, if there is none, the one with
// the same address. Returns null if neither exists.
LinkSessionPool::Entry* LinkSessionPool::FindEntry(const LinkTarget& target) {
  for (Entry& entry : entries_) {
    if (!target.id.empty() && entry.target.id == target.id) return &entry;
  }
  for (Entry& entry : entries_) {
    if (!target.address.empty() && entry.target.address == target.address) return &entry;
  }
  return nullptr;
}

void LinkSessionPool::ReleaseSession(const std::shared_ptr<LinkSession>& session) {
  const std::lock_guard lock(mutex_);
  const auto entry = std::ranges::find(entries_, session, &Entry::session);
  if (entry == entries_.end() || --entry->userCount > 0) return;
  entry->closeTime = base::Clock::now() + idleTime_;
  if (session->isConnected() && !isCloserRunning_) {
    // The previous closer thread has already left CloseIdleSessions, so this doesn't block.
    if (closerThread_.joinable()) closerThread_.join();
    isCloserRunning_ =
        base::StartThread(closerThread_, "link_closer", [this] { CloseIdleSessions(); });
  }
  if (!session->isConnected() || !isCloserRunning_) entries_.erase(entry);
}

void LinkSessionPool::RemoveSession(const std::shared_ptr<LinkSession>& session) {
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [&](const Entry& entry) { return entry.session == session; });
}

void LinkSessionPool::CloseIdleSessions() {
  std::unique_lock lock(mutex_);
  while (!isStopping_) {
    const auto now = base::Clock::now();
    std::erase_if(entries_, [&](const Entry& entry) { return entry.closeTime <= now; });
    const auto next = std::ranges::min_element(entries_, {}, &Entry::closeTime);
    if (next == entries_.end() || next->closeTime == Time::max()) break;
    changed_.wait_until(lock, next->closeTime, [this] { return isStopping_; });
  }
  isCloserRunning_ = false;
}

}  // namespace connection
