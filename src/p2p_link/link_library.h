// Everything that the links of one application share: the options, the search for devices on the
// local network, and the cloud log.
#pragma once

#include <mutex>
#include <string>

#include "p2p_link/cloud_log/cloud_log.h"
#include "p2p_link/link/lan_search.h"
#include "p2p_link/link/options.h"

namespace p2p_link {

// All functions may be called from any thread.
class LinkLibrary {
 public:
  LinkOptions options() const {
    const std::lock_guard lock(mutex_);
    return options_;
  }
  // Calls "change" with the options, which it can modify. The new options apply to links that are
  // connected later. A new interval for statistics also applies to links that are already
  // connected.
  template <class Change>
  void ChangeOptions(Change change) {
    const std::lock_guard lock(mutex_);
    change(options_);
  }

  void SetAllowedLinkType(int type);
  void SetClientInfo(const iot_client_info_t& client);
  // These functions set the address of a server, in the form "1.2.3.4" or "1.2.3.4:5678". Any other
  // value is ignored.
  void SetRelayServer(const std::string& address);
  void SetGateway(const std::string& address);

  LanSearch& lanSearch() { return lanSearch_; }
  CloudLog& cloudLog() { return cloudLog_; }

 private:
  mutable std::mutex mutex_;
  LinkOptions options_;  // guarded by mutex_
  LanSearch lanSearch_;
  CloudLog cloudLog_;
};

}  // namespace p2p_link
