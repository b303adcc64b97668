// Tests which result an attempt to connect has when several errors are known at once.
#include "uidl/connect/connect_decision.h"

#include <gtest/gtest.h>

#include "uidl.h"

namespace uidl {
namespace {

// All reasons are present at first. Each step checks the result, then removes the strongest reason.
TEST(ConnectResult, IsThatOfTheStrongestReason) {
  ConnectFindings findings{.isStopped = true,
                           .sessionStatus = kClosedByRemote,
                           .onlyChecksPresence = true,
                           .isDeviceOnline = true,
                           .refusalReason = UIDL_ER_DEVICE_FULL,
                           .hasTimedOut = true,
                           .timeoutResult = UIDL_ER_TIMED_OUT,
                           .isHeadStartOver = true,
                           .tcpFailure = UIDL_ER_REFUSED_BY_SERVER,
                           .isDeniedOverTcp = true,
                           .udpFailure = UIDL_ER_UNKNOWN_DEVICE,
                           .haveAllRoutesFailed = true,
                           .noRouteError = UIDL_ER_NO_ROAD};
  struct Step {
    int result;
    void (*removeReason)(ConnectFindings&);
  };
  const Step ranking[] = {
      {UIDL_ER_STOPPED, [](ConnectFindings& it) { it.isStopped = false; }},
      {kClosedByRemote, [](ConnectFindings& it) { it.sessionStatus = kInvalidSession; }},
      {0, [](ConnectFindings& it) { it.onlyChecksPresence = false; }},
      {UIDL_ER_DEVICE_FULL, [](ConnectFindings& it) { it.refusalReason = 0; }},
      {UIDL_ER_TIMED_OUT, [](ConnectFindings& it) { it.hasTimedOut = false; }},
      // Errors over TCP count only while the device hasn't been found.
      {UIDL_ER_UNKNOWN_DEVICE, [](ConnectFindings& it) { it.isDeviceOnline = false; }},
      {UIDL_ER_REFUSED_BY_SERVER, [](ConnectFindings& it) { it.tcpFailure = 0; }},
      // A denial over TCP doesn't count if another master has named the device's servers over UDP.
      {UIDL_ER_DEVICE_DENIED, [](ConnectFindings& it) { it.hasServers = true; }},
      {UIDL_ER_UNKNOWN_DEVICE, [](ConnectFindings& it) { it.isHeadStartOver = false; }},
      {UIDL_ER_NO_ROAD, [](ConnectFindings& it) { it.haveAllRoutesFailed = false; }},
      {kUndecided, [](ConnectFindings& it) { it.sessionStatus = kConnected; }},
      {0, [](ConnectFindings&) {}},
  };
  for (const Step& step : ranking) {
    EXPECT_EQ(DecideConnectResult(findings), step.result) << "step " << &step - ranking;
    step.removeReason(findings);
  }
}

}  // namespace
}  // namespace uidl
