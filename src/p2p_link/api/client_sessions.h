// The sessions whose handles are good.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "p2p_link/client_session.h"

// A session that tells an application of its device through the application's functions. The log knows
// it by its handle, so the session comes first.
struct proc_context_s final : p2p_link::ClientSession, private p2p_link::ClientEvents {
 public:
  proc_context_s(const vlnk_callbacks_t& callbacks, void* user,
                 std::shared_ptr<p2p_link::LinkLibrary> library);

 private:
  void OnConnect(const std::string& how) override;
  void OnDisconnect(int reason) override;
  void OnFrame(const p2p_link::Frame& frame) override;
  void OnVconData(uint32_t channel, const std::string& data) override;
  void OnSetupReply(const std::string& data) override;
  void OnStreamReply(p2p_link::StreamOperation operation, uint32_t channel, uint32_t stream,
                     int status, const std::string& text) override;
  void OnResult(p2p_link::Request kind, int status) override;
  void OnError(std::string_view text) override;

  const vlnk_callbacks_t callbacks_;
  void* const user_;
};

namespace p2p_link {

// Any thread may call. No lock is held while a session is closed.
class Sessions {
 public:
  // False: it has begun already.
  bool Begin(const vlnk_callbacks_t& callbacks);
  // Closes all. False: it hasn't begun.
  bool End();
  bool IsOpen();
  std::shared_ptr<LinkLibrary> library();  // null before the begin

  proc_context_t* Create(void* user);  // null before the begin
  std::shared_ptr<proc_context_t> Find(proc_context_t* handle);
  void Close(proc_context_t* handle);

 private:
  static void Close(const std::vector<std::shared_ptr<proc_context_t>>& sessions);

  std::mutex mutex_;
  // Guarded by mutex_:
  std::optional<vlnk_callbacks_t> callbacks_;
  std::shared_ptr<LinkLibrary> library_;
  std::map<proc_context_t*, std::shared_ptr<proc_context_t>> sessions_;
  // Others may still be closing them, or be in the callback that has: every close waits for that.
  std::map<proc_context_t*, std::weak_ptr<proc_context_t>> closed_;
};

Sessions& sessions();

}  // namespace p2p_link
