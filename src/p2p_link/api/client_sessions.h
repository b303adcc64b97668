// The sessions that applications create with vlnk_create.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "p2p_link/client_session.h"

// A session that passes its events to the application's callbacks. Applications use its address as
// the handle. ClientSession must be the first base class, so that the address in its log lines is
// the same as the handle.
struct proc_context_s final : p2p_link::ClientSession, private p2p_link::ClientEvents {
 public:
  proc_context_s(const vlnk_callbacks_t& callbacks, void* user,
                 std::shared_ptr<p2p_link::LinkLibrary> library);

 private:
  void OnConnect(const std::string& linkType) override;
  void OnDisconnect(int reason) override;
  void OnFrame(const p2p_link::Frame& frame) override;
  void OnVconData(uint32_t channel, const std::string& data) override;
  void OnSetupReply(const std::string& data) override;
  void OnStreamReply(p2p_link::StreamOperation operation, uint32_t channel, uint32_t stream,
                     int status, const std::string& text) override;
  void OnRequestResult(p2p_link::Request kind, int status) override;
  void OnError(std::string_view text) override;

  const vlnk_callbacks_t callbacks_;
  void* const user_;
};

namespace p2p_link {

// Owns all sessions. All functions can be called from any thread.
class Sessions {
 public:
  // Returns false if the library is already initialised.
  bool Initialise(const vlnk_callbacks_t& callbacks);
  // Closes all sessions. Returns false if the library isn't initialised.
  bool ShutDown();
  bool IsLibraryInitialised();
  // These functions return null if the library isn't initialised.
  std::shared_ptr<LinkLibrary> library();
  proc_context_t* CreateSession(void* user);

  std::shared_ptr<proc_context_t> FindSession(proc_context_t* handle);
  void CloseSession(proc_context_t* handle);

 private:
  static void CloseSessions(const std::vector<std::shared_ptr<proc_context_t>>& sessions);

  std::mutex mutex_;
  // Guarded by mutex_:
  std::optional<vlnk_callbacks_t> callbacks_;
  std::shared_ptr<LinkLibrary> library_;
  std::map<proc_context_t*, std::shared_ptr<proc_context_t>> sessions_;
  // Closed sessions that a thread may still be using, for example in a callback. If the application
  // closes such a session again, the second call also waits until the session is closed.
  std::map<proc_context_t*, std::weak_ptr<proc_context_t>> closedSessions_;
};

Sessions& sessions();

}  // namespace p2p_link
