// What all links of one application have in common.
#pragma once

#include <mutex>
#include <string>

#include "p2p_link/cloud_log/cloud_log.h"
#include "p2p_link/link/lan_search.h"
#include "p2p_link/link/options.h"

namespace p2p_link {

// Any thread may call.
class LinkLibrary {
 public:
  LinkOptions options() const {
    const std::lock_guard lock(mutex_);
    return options_;
  }
  // A link takes the options with its connect, but for the interval of its statistics.
  template <class Change>
  void SetOptions(Change change) {
    const std::lock_guard lock(mutex_);
    change(options_);
  }

  void SetLinkType(int type);
  void SetClient(const iot_client_info_t& client);
  // "1.2.3.4" or "1.2.3.4:5678". Another text changes nothing.
  void SetRelay(const std::string& address);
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
