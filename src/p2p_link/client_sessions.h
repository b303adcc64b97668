// The sessions whose handles are good.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "p2p_link/client_session.h"

namespace p2p_link {

// Any thread may call. No lock is held while a session is closed.
class Sessions {
 public:
  // False: it has begun already.
  bool Begin(const vlnk_callbacks_t& callbacks);
  // Closes all, and waits for those that others are closing. False: it hasn't begun.
  bool End();
  bool IsOpen();
  std::shared_ptr<LinkLibrary> library();  // null before the begin

  proc_context_t* Create(void* user);  // null before the begin
  std::shared_ptr<proc_context_t> Find(proc_context_t* handle);
  void Close(proc_context_t* handle);

 private:
  void Close(const std::vector<std::shared_ptr<proc_context_t>>& sessions);

  std::mutex mutex_;
  // Guarded by mutex_:
  std::optional<vlnk_callbacks_t> callbacks_;
  std::shared_ptr<LinkLibrary> library_;
  std::map<proc_context_t*, std::shared_ptr<proc_context_t>> sessions_;
  std::vector<std::shared_ptr<proc_context_t>> closing_;
};

Sessions& sessions();

}  // namespace p2p_link
