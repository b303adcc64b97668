/*
 * Passes the events of each session to the application's C callbacks, and keeps the table that
 * turns a handle into a session. Initialise must come before CreateSession, which needs the stored
 * callbacks and library. An open session is owned by sessions_; closing it leaves only a weak
 * reference in closedSessions_, so it lives on just as long as somebody still uses it. The tables
 * are changed under mutex_, but sessions are closed after it is unlocked.
 */
#include "p2p_link/api/client_sessions.h"

#include <algorithm>
#include <utility>

#include "base/never_destroyed_singleton.h"

using namespace p2p_link;

// --- One session

proc_context_s::proc_context_s(const vlnk_callbacks_t& callbacks, void* user,
                               std::shared_ptr<LinkLibrary> library)
    : ClientSession(static_cast<ClientEvents&>(*this), user, std::move(library)),
      callbacks_(callbacks),
      user_(user) {}

void proc_context_s::OnConnect(const std::string& linkType) {
  callbacks_.on_connect(this, user_, linkType.c_str());
}

void proc_context_s::OnDisconnect(int reason) {
  callbacks_.on_disconnect(this, user_, reason);
}

void proc_context_s::OnFrame(const Frame& frame) {
  auto* const data = const_cast<uint8_t*>(frame.data.data());
  if (frame.kind == kLive) {
    callbacks_.on_live_frame(this, user_, frame.type, data, frame.data.size(), frame.channel,
                             frame.timeMs, frame.width, frame.height, frame.sampleRate,
                             frame.sampleWidth, frame.channels, frame.codec.c_str());
  } else {
    callbacks_.on_replay_frame(this, user_, frame.type, data, frame.data.size(), frame.channel,
                               frame.timeMs, frame.width, frame.height, frame.sampleRate,
                               frame.sampleWidth, frame.channels, 0, frame.codec.c_str());
  }
}

void proc_context_s::OnVconData(uint32_t channel, const std::string& data) {
  callbacks_.on_vcon_data(this, user_, channel, data.c_str(), data.size());
}

void proc_context_s::OnSetupReply(const std::string& data) {
  callbacks_.on_remote_setup(this, user_, data.c_str(), data.size());
}

void proc_context_s::OnStreamReply(StreamOperation operation, uint32_t channel, uint32_t stream,
                                   int status, const std::string& text) {
  if (operation == kOpenStream) {
    callbacks_.on_open_stream(this, user_, channel, stream, status, text.c_str());
  } else {
    // This callback has no parameter for the text, so the text is dropped.
    callbacks_.on_close_stream(this, user_, channel, stream, status);
  }
}

void proc_context_s::OnRequestResult(Request kind, int status) {
  // Any kind other than kLogin and kPtz is reported through on_vop2p_result.
  const auto callback = kind == kLogin ? callbacks_.on_login_result
                        : kind == kPtz ? callbacks_.on_ptz_result
                                       : callbacks_.on_vop2p_result;
  if (callback) callback(this, user_, status);
}

void proc_context_s::OnError(std::string_view text) {
  // A string_view need not end with a zero byte, so the callback has to go by the size.
  if (callbacks_.on_error) callbacks_.on_error(this, user_, text.data(), text.size());
}

// --- All sessions

bool Sessions::Initialise(const vlnk_callbacks_t& callbacks) {
  const std::lock_guard lock(mutex_);
  // A second call keeps the first callbacks. Only ShutDown makes another Initialise possible.
  if (callbacks_) return false;
  callbacks_ = callbacks;
  library_ = std::make_shared<LinkLibrary>();
  return true;
}

bool Sessions::ShutDown() {
  std::vector<std::shared_ptr<proc_context_t>> sessionsToClose;
  // Destroyed only after mutex_ is unlocked, because the destructor waits for threads.
  std::shared_ptr<LinkLibrary> library;
  bool wasInitialised = false;
  {
    const std::lock_guard lock(mutex_);
    wasInitialised = callbacks_.has_value();
    // From here on, CreateSession returns null, so no new session can appear while the others are
    // being closed.
    callbacks_.reset();
    library.swap(library_);
    closedSessions_.insert(sessions_.begin(), sessions_.end());
    for (const auto& [handle, closed] : closedSessions_) {
      // Sessions that were closed earlier but are still in use are included, so that ShutDown
      // waits for them too. For a session that is already destroyed, lock() returns null.
      if (auto session = closed.lock()) sessionsToClose.push_back(std::move(session));
    }
    sessions_.clear();
  }
  // mutex_ must be free here. A callback that looks up its handle needs it, and would block while
  // Close waits for that callback.
  CloseSessions(sessionsToClose);
  return wasInitialised;
}

bool Sessions::IsLibraryInitialised() {
  const std::lock_guard lock(mutex_);
  return callbacks_.has_value();
}

std::shared_ptr<LinkLibrary> Sessions::library() {
  const std::lock_guard lock(mutex_);
  return library_;
}

proc_context_t* Sessions::CreateSession(void* user) {
  const std::lock_guard lock(mutex_);
  if (!callbacks_) return nullptr;
  // The session copies the callbacks, so it can still report events after ShutDown has reset
  // callbacks_.
  const auto session = std::make_shared<proc_context_t>(*callbacks_, user, library_);
  sessions_[session.get()] = session;
  return session.get();
}

std::shared_ptr<proc_context_t> Sessions::FindSession(proc_context_t* handle) {
  const std::lock_guard lock(mutex_);
  // Only compares addresses and doesn't dereference the handle, so an unknown or closed handle
  // gives null. The returned pointer keeps the session alive while the caller uses it, even if
  // another thread closes it meanwhile.
  const auto found = sessions_.find(handle);
  return found == sessions_.end() ? nullptr : found->second;
}

void Sessions::CloseSession(proc_context_t* handle) {
  std::shared_ptr<proc_context_t> session;
  {
    const std::lock_guard lock(mutex_);
    // Drops the entries of destroyed sessions, because otherwise the map would grow with each
    // closed session.
    std::erase_if(closedSessions_, [](const auto& each) { return each.second.expired(); });
    // Keep the extracted map entry until "session" is set. Otherwise, the session could be
    // destroyed.
    const auto open = sessions_.extract(handle);
    // The first call for a handle moves the session to closedSessions_. A second call extracts
    // nothing but still finds the weak reference below, so it closes the same session and waits as
    // well. For an unknown handle, "session" stays null and nothing happens.
    if (open) closedSessions_[handle] = open.mapped();
    if (const auto found = closedSessions_.find(handle); found != closedSessions_.end()) {
      session = found->second.lock();
    }
  }
  // "session" may now hold the last reference. It was declared outside the locked block, so the
  // session is destroyed without mutex_ being held.
  if (session) CloseSessions({session});
}

void Sessions::CloseSessions(const std::vector<std::shared_ptr<proc_context_t>>& sessions) {
  // Every session is told to begin before the first Close, so that the sessions can wind down side
  // by side and not one after another.
  for (const auto& session : sessions) session->BeginClose();
  for (const auto& session : sessions) session->Close();
}

Sessions& p2p_link::sessions() {
  return base::NeverDestroyedSingleton<Sessions>();
}
