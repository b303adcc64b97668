#include "p2p_link/client_sessions.h"

#include <algorithm>
#include <utility>

namespace p2p_link {
namespace {

// Tells an application of its session's device through the application's functions.
class ApplicationSession final : private ClientEvents, public proc_context_s {
 public:
  ApplicationSession(const vlnk_callbacks_t& callbacks, void* user,
                     std::shared_ptr<LinkLibrary> library)
      : proc_context_s(static_cast<ClientEvents&>(*this), user, std::move(library)),
        callbacks_(callbacks),
        user_(user) {}

 private:
  void OnConnect(const std::string& how) override {
    callbacks_.on_connect(this, user_, how.c_str());
  }
  void OnDisconnect(int reason) override { callbacks_.on_disconnect(this, user_, reason); }
  void OnFrame(const Frame& frame) override {
    auto* const data = const_cast<uint8_t*>(frame.data.data());
    if (frame.kind == kLive) {
      callbacks_.on_live_frame(this, user_, frame.type, data, frame.data.size(), frame.channel,
                               frame.ms, frame.width, frame.height, frame.sampleRate,
                               frame.sampleWidth, frame.channels, frame.codec.c_str());
    } else {
      callbacks_.on_replay_frame(this, user_, frame.type, data, frame.data.size(), frame.channel,
                                 frame.ms, frame.width, frame.height, frame.sampleRate,
                                 frame.sampleWidth, frame.channels, 0, frame.codec.c_str());
    }
  }
  void OnVconData(uint32_t channel, const std::string& data) override {
    callbacks_.on_vcon_data(this, user_, channel, data.c_str(), data.size());
  }
  void OnSetupReply(const std::string& data) override {
    callbacks_.on_remote_setup(this, user_, data.c_str(), data.size());
  }
  void OnStreamReply(StreamOperation operation, uint32_t channel, uint32_t stream, int status,
                     const std::string& text) override {
    if (operation == kOpenStream) {
      callbacks_.on_open_stream(this, user_, channel, stream, status, text.c_str());
    } else {
      callbacks_.on_close_stream(this, user_, channel, stream, status);
    }
  }
  void OnResult(Request kind, int status) override {
    const auto callback = kind == kLogin ? callbacks_.on_login_result
                          : kind == kPtz ? callbacks_.on_ptz_result
                                         : callbacks_.on_vop2p_result;
    if (callback) callback(this, user_, status);
  }
  void OnError(std::string_view text) override {
    if (callbacks_.on_error) callbacks_.on_error(this, user_, text.data(), text.size());
  }

  const vlnk_callbacks_t callbacks_;
  void* const user_;
};

}  // namespace

bool Sessions::Begin(const vlnk_callbacks_t& callbacks) {
  const std::lock_guard lock(mutex_);
  if (callbacks_) return false;
  callbacks_ = callbacks;
  library_ = std::make_shared<LinkLibrary>();
  return true;
}

bool Sessions::End() {
  std::vector<std::shared_ptr<proc_context_t>> ending;
  std::shared_ptr<LinkLibrary> library;  // ends after the sessions
  bool hasBegun = false;
  {
    const std::lock_guard lock(mutex_);
    hasBegun = callbacks_.has_value();
    callbacks_.reset();
    library.swap(library_);
    for (auto& [handle, session] : sessions_) closing_.push_back(std::move(session));
    sessions_.clear();
    ending = closing_;
  }
  Close(ending);
  return hasBegun;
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
  const auto session = std::make_shared<ApplicationSession>(*callbacks_, user, library_);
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
    closing_.push_back(session);
  }
  Close({session});
}

void Sessions::Close(const std::vector<std::shared_ptr<proc_context_t>>& sessions) {
  for (const auto& session : sessions) session->BeginClose();
  for (const auto& session : sessions) session->Close();
  const std::lock_guard lock(mutex_);
  std::erase_if(closing_, [&](const auto& one) {
    return std::ranges::find(sessions, one) != sessions.end();
  });
}

Sessions& sessions() {
  static auto& all = *new Sessions;  // the sessions' threads may outlive the static objects
  return all;
}

}  // namespace p2p_link
