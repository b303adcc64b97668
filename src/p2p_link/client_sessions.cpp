#include "p2p_link/client_sessions.h"

#include <utility>

namespace p2p_link {

bool Sessions::Begin(const vlnk_callbacks_t& callbacks) {
  const std::lock_guard lock(mutex_);
  if (callbacks_) return false;
  callbacks_ = callbacks;
  library_ = std::make_shared<LinkLibrary>();
  return true;
}

bool Sessions::End() {
  decltype(sessions_) ending;
  std::shared_ptr<LinkLibrary> library;  // ends after the sessions
  {
    const std::lock_guard lock(mutex_);
    if (!callbacks_) return false;
    callbacks_.reset();
    ending.swap(sessions_);
    library.swap(library_);
  }
  for (const auto& [handle, session] : ending) session->Close();
  return true;
}

bool Sessions::IsOpen() {
  const std::lock_guard lock(mutex_);
  return callbacks_.has_value();
}

std::shared_ptr<LinkLibrary> Sessions::library() {
  const std::lock_guard lock(mutex_);
  return library_;
}

proc_context_t* Sessions::Create(void* user) {
  const std::lock_guard lock(mutex_);
  if (!callbacks_) return nullptr;
  const auto session = std::make_shared<proc_context_t>(*callbacks_, user, library_);
  sessions_[session.get()] = session;
  return session.get();
}

std::shared_ptr<proc_context_t> Sessions::Find(proc_context_t* handle) {
  const std::lock_guard lock(mutex_);
  const auto found = sessions_.find(handle);
  return found == sessions_.end() ? nullptr : found->second;
}

void Sessions::Close(proc_context_t* handle) {
  std::shared_ptr<proc_context_t> session;
  {
    const std::lock_guard lock(mutex_);
    const auto found = sessions_.find(handle);
    if (found == sessions_.end()) return;
    session = std::move(found->second);
    sessions_.erase(found);
  }
  session->Close();
}

Sessions& sessions() {
  static auto& all = *new Sessions;  // the sessions' threads may outlive the static objects
  return all;
}

}  // namespace p2p_link
