// How a connect ends when much is known of it at once.
#include "uidl/connect/verdict.h"

#include <gtest/gtest.h>

#include "uidl.h"

namespace uidl {
namespace {

// All of it holds at first, and then one after the other doesn't any more.
TEST(AConnect, EndsForTheStrongestReason) {
  Findings findings{.isStopped = true,
                    .session = kClosedByRemote,
                    .onlyLooks = true,
                    .isThere = true,
                    .refusal = UIDL_ER_DEVICE_FULL,
                    .isLate = true,
                    .lateResult = UIDL_ER_TIMED_OUT,
                    .hasHadTime = true,
                    .tcpFailure = UIDL_ER_REFUSED_BY_SERVER,
                    .isTcpDenied = true,
                    .datagramFailure = UIDL_ER_UNKNOWN_DEVICE,
                    .isHopeless = true,
                    .missing = UIDL_ER_NO_ROAD};
  struct Step {
    int result;
    void (*undo)(Findings&);
  };
  const Step ranking[] = {
      {UIDL_ER_STOPPED, [](Findings& it) { it.isStopped = false; }},
      {kClosedByRemote, [](Findings& it) { it.session = kInvalidSession; }},
      {0, [](Findings& it) { it.onlyLooks = false; }},
      {UIDL_ER_DEVICE_FULL, [](Findings& it) { it.refusal = 0; }},
      {UIDL_ER_TIMED_OUT, [](Findings& it) { it.isLate = false; }},
      // What is said over TCP counts only as long as nobody has found the device.
      {UIDL_ER_UNKNOWN_DEVICE, [](Findings& it) { it.isThere = false; }},
      {UIDL_ER_REFUSED_BY_SERVER, [](Findings& it) { it.tcpFailure = 0; }},
      // Maybe only one master can be reached over TCP, while the servers are known.
      {UIDL_ER_DEVICE_DENIED, [](Findings& it) { it.hasServers = true; }},
      {UIDL_ER_UNKNOWN_DEVICE, [](Findings& it) { it.hasHadTime = false; }},
      {UIDL_ER_NO_ROAD, [](Findings& it) { it.isHopeless = false; }},
      {kUndecided, [](Findings& it) { it.session = kConnected; }},
      {0, [](Findings&) {}},
  };
  for (const Step& step : ranking) {
    EXPECT_EQ(Judge(findings), step.result) << "step " << &step - ranking;
    step.undo(findings);
  }
}

}  // namespace
}  // namespace uidl
