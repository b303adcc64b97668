#include "uidl/connect/connect_decision.h"

#include <algorithm>
#include <iterator>

#include "uidl.h"

namespace uidl {

int DecideConnectResult(const ConnectFindings& findings) {
  struct Verdict {
    bool applies;
    int result;
  };
  // The result is that of the first row whose condition is true.
  const Verdict ranking[] = {
      {findings.isStopped, UIDL_ER_STOPPED},
      {findings.sessionStatus != kInvalidSession,
       findings.sessionStatus},  // the peer may have closed the session already
      {findings.onlyChecksPresence && findings.isDeviceOnline, 0},
      {findings.refusalReason != 0, findings.refusalReason},
      {findings.hasTimedOut, findings.timeoutResult},
      {findings.isHeadStartOver && !findings.isDeviceOnline && findings.tcpFailure != 0,
       findings.tcpFailure},
      {findings.isHeadStartOver && !findings.isDeviceOnline && findings.isDeniedOverTcp &&
           !findings.hasServers,
       UIDL_ER_DEVICE_DENIED},
      {findings.isHeadStartOver && findings.udpFailure != 0, findings.udpFailure},
      {findings.haveAllRoutesFailed, findings.noRouteError},
  };
  const auto* first = std::ranges::find(ranking, true, &Verdict::applies);
  return first == std::end(ranking) ? kUndecided : first->result;
}

}  // namespace uidl
