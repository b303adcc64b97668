#include "connection/connectors/p2p_link_directory.h"

#include <algorithm>

#include "base/thread.h"
#include "base/undying.h"
#include "connection/environment.h"
#include "p2p_link/link_library.h"

namespace connection {

std::shared_ptr<void> HoldDevices() {
  return LinkDirectory::Shared();
}

std::shared_ptr<LinkDirectory> LinkDirectory::Shared() {
  static std::mutex mutex;
  auto& current = base::Undying<std::weak_ptr<LinkDirectory>>();
  const std::lock_guard lock(mutex);
  std::shared_ptr<LinkDirectory> shared = current.lock();
  if (!shared) current = shared = std::make_shared<LinkDirectory>();
  return shared;
}

LinkDirectory::LinkDirectory(base::milliseconds idleTime)
    : idleTime_(idleTime), library_(std::make_shared<p2p_link::LinkLibrary>()) {}

LinkDirectory::~LinkDirectory() {
  {
    const std::lock_guard lock(mutex_);
    isEnding_ = true;
  }
  changed_.notify_all();
  if (closer_.joinable()) closer_.join();
  entries_.clear();
  // The library's threads take a moment to end.
  base::RunInBackground([library = std::move(library_)] {});
}

std::shared_ptr<LinkSession> LinkDirectory::Open(const LinkTarget& target) {
  return LinkSession::Open(target, library_);
}

std::shared_ptr<LinkSession> LinkDirectory::Join(const LinkTarget& target) {
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [](const Entry& entry) { return !entry.session->isUsable(); });
  Entry* entry = Find(target);
  if (!entry) entry = &entries_.emplace_back(Entry{.target = target, .session = Open(target)});
  ++entry->users;
  entry->end = Time::max();
  return entry->session;
}

// Returns the entry with the same id. If there is none, returns the entry with the same address, or
// null.
LinkDirectory::Entry* LinkDirectory::Find(const LinkTarget& target) {
  for (Entry& entry : entries_) {
    if (!target.id.empty() && entry.target.id == target.id) return &entry;
  }
  for (Entry& entry : entries_) {
    if (!target.address.empty() && entry.target.address == target.address) return &entry;
  }
  return nullptr;
}

void LinkDirectory::Leave(const std::shared_ptr<LinkSession>& session) {
  const std::lock_guard lock(mutex_);
  const auto entry = std::ranges::find(entries_, session, &Entry::session);
  if (entry == entries_.end() || --entry->users > 0) return;
  entry->end = base::Clock::now() + idleTime_;
  if (session->isConnected() && !isClosing_) {
    if (closer_.joinable()) closer_.join();  // this thread has finished its work
    isClosing_ = base::StartThread(closer_, "link_closer", [this] { CloseIdle(); });
  }
  if (!session->isConnected() || !isClosing_) entries_.erase(entry);
}

void LinkDirectory::Forget(const std::shared_ptr<LinkSession>& session) {
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [&](const Entry& entry) { return entry.session == session; });
}

void LinkDirectory::CloseIdle() {
  std::unique_lock lock(mutex_);
  while (!isEnding_) {
    const auto now = base::Clock::now();
    std::erase_if(entries_, [&](const Entry& entry) { return entry.end <= now; });
    const auto next = std::ranges::min_element(entries_, {}, &Entry::end);
    if (next == entries_.end() || next->end == Time::max()) break;
    changed_.wait_until(lock, next->end, [this] { return isEnding_; });
  }
  isClosing_ = false;
}

}  // namespace connection
