// Tests which result an attempt to connect has when several errors are known at once.
#include "uidl/connect/verdict.h"

#include <gtest/gtest.h>

#include "uidl.h"

namespace uidl {
namespace {

// All reasons are present at first. Each step checks the result, then removes the strongest reason.
TEST(ConnectResult, IsThatOfTheStrongestReason) {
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
      // Errors over TCP count only while the device hasn't been found.
      {UIDL_ER_UNKNOWN_DEVICE, [](Findings& it) { it.isThere = false; }},
      {UIDL_ER_REFUSED_BY_SERVER, [](Findings& it) { it.tcpFailure = 0; }},
      // A denial over TCP doesn't count if another master has named the device's servers over UDP.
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
