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
  // The first row whose condition is true determines the result.
  const Verdict ranking[] = {
      {findings.isStopped, UIDL_ER_STOPPED},
      // Once the session has had a route, its status is the result: 0 while the session is open, or
      // an error if the peer has already closed it.
      {findings.sessionStatus != kInvalidSession, findings.sessionStatus},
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
