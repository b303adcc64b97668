#include "uidl/connect/verdict.h"

#include <algorithm>
#include <iterator>

#include "uidl.h"

namespace uidl {

int Judge(const Findings& it) {
  struct Verdict {
    bool holds;
    int result;
  };
  // The result is that of the first row whose condition is true.
  const Verdict ranking[] = {
      {it.isStopped, UIDL_ER_STOPPED},
      {it.session != kInvalidSession, it.session},  // the peer may have closed the session already
      {it.onlyLooks && it.isThere, 0},
      {it.refusal != 0, it.refusal},
      {it.isLate, it.lateResult},
      {it.hasHadTime && !it.isThere && it.tcpFailure != 0, it.tcpFailure},
      {it.hasHadTime && !it.isThere && it.isTcpDenied && !it.hasServers, UIDL_ER_DEVICE_DENIED},
      {it.hasHadTime && it.datagramFailure != 0, it.datagramFailure},
      {it.isHopeless, it.missing},
  };
  const auto* first = std::ranges::find(ranking, true, &Verdict::holds);
  return first == std::end(ranking) ? kUndecided : first->result;
}

}  // namespace uidl
