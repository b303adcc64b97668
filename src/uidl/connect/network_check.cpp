#include "uidl/connect/network_check.h"

#include "base/socket.h"
#include "base/thread.h"

namespace uidl {

NetworkCheck::NetworkCheck(const std::vector<std::string>& hosts, uint16_t port,
                           base::milliseconds limit)
    : hasHosts_(!hosts.empty()) {
  result_->running = hosts.size();
  for (const std::string& host : hosts) {
    base::RunInBackground([result = result_, host, port, limit] {
      if (base::ConnectTcp(host, port, limit, &result->stop)) {
        result->isReachable = true;
        result->stop = true;
      }
      --result->running;
    });
  }
}

NetworkCheck::State NetworkCheck::state() const {
  if (result_->isReachable) return kReachable;
  return hasHosts_ && result_->running == 0 ? kUnreachable : kUndecided;
}

}  // namespace uidl
