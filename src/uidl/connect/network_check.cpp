#include "uidl/connect/network_check.h"

#include "base/socket.h"
#include "base/thread.h"

namespace uidl {

NetworkCheck::NetworkCheck(const std::vector<std::string>& hosts, uint16_t port,
                           base::milliseconds timeout)
    : hasHosts_(!hosts.empty()) {
  result_->runningCount = hosts.size();
  for (const std::string& host : hosts) {
    base::RunInBackground([result = result_, host, port, timeout] {
      if (base::ConnectTcp(host, port, timeout, &result->stop)) {
        result->isReachable = true;
        result->stop = true;
      }
      --result->runningCount;
    });
  }
}

NetworkCheck::NetworkState NetworkCheck::state() const {
  if (result_->isReachable) return kReachable;
  return hasHosts_ && result_->runningCount == 0 ? kUnreachable : kUndecided;
}

}  // namespace uidl
