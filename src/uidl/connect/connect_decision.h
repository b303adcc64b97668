// Decides whether an attempt to connect has succeeded or failed.
#pragma once

#include "uidl/session.h"

namespace uidl {

// Everything that is known about an attempt to connect. An error is 0 if it hasn't occurred.
struct ConnectFindings {
  bool isStopped = false;                         // the caller has stopped the attempt
  SessionStatus sessionStatus = kInvalidSession;  // changes when the session has a route
  bool onlyChecksPresence = false;  // the attempt only checks whether the device is online
  bool isDeviceOnline = false;      // the device has answered, or a server says that it is online
  int refusalReason = 0;         // the error with which the device or a server refuses the session
  bool hasTimedOut = false;      // the limit for the whole attempt is reached
  int timeoutResult = 0;         // the error to return in this case
  bool isHeadStartOver = false;  // the direct routes have had enough time
  int tcpFailure = 0;            // the error according to the servers that were reached over TCP
  bool isDeniedOverTcp = false;  // a master that was reached over TCP denies the device
  bool hasServers = false;  // a master that was reached over UDP has named the device's servers
  int udpFailure = 0;       // the error according to the servers that were reached over UDP
  bool haveAllRoutesFailed = false;  // all routes have failed
  int noRouteError = 0;              // the error that explains why there is no route
};

// The result of an attempt that is still going on.
constexpr int kUndecided = 1;

// Returns 0 if the attempt has succeeded, a negative error if it has failed, or kUndecided.
int DecideConnectResult(const ConnectFindings& findings);

}  // namespace uidl
