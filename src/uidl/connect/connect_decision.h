// Decides whether an attempt to connect has succeeded or failed.
#pragma once

#include "uidl/session.h"

namespace uidl {

// Everything that is known about an attempt to connect. The members of type int are error codes, or
// 0 if there is no error.
struct ConnectFindings {
  bool isStopped = false;                         // the caller has stopped the attempt
  SessionStatus sessionStatus = kInvalidSession;  // kConnected after the first route has opened
  bool onlyChecksPresence = false;                // only find out whether the device is online
  bool isDeviceOnline = false;  // the device has answered, or a server has reported it online
  int refusalReason = 0;        // why the device or a server refuses the session
  bool hasTimedOut = false;     // the time limit for the complete attempt has passed
  int timeoutResult = 0;        // the result if hasTimedOut is true
  // An attempt first tries only direct routes and UDP relays. Once this head start is over, errors
  // that the servers report can end the attempt.
  bool isHeadStartOver = false;
  int tcpFailure = 0;  // the error that the device's servers have reported over TCP
  // A master server that was queried over TCP has refused to name the device's servers.
  bool isDeniedOverTcp = false;
  // A master server that was queried over UDP has named the device's servers.
  bool hasServers = false;
  int udpFailure = 0;                // the error that the device's servers have reported over UDP
  bool haveAllRoutesFailed = false;  // on the local network, over UDP and over TCP
  int noRouteError = 0;              // the result if haveAllRoutesFailed is true
};

// The result of an attempt that hasn't finished yet.
constexpr int kUndecided = 1;

// Returns 0 if the attempt has succeeded, a negative error if it has failed, or kUndecided if it
// must continue.
int DecideConnectResult(const ConnectFindings& findings);

}  // namespace uidl
