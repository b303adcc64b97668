// What a connect comes to, by all that is known of it.
#pragma once

#include "uidl/session.h"

namespace uidl {

struct Findings {
  bool isStopped = false;
  SessionStatus session = kInvalidSession;  // until there is a road
  bool onlyLooks = false;                   // whether the device is there
  bool isThere = false;                     // it has answered, or a server has it on line
  int refusal = 0;                          // the device's, or a server's over TCP; 0: none
  bool isLate = false;                      // the time is over
  int lateResult = 0;
  bool hasHadTime = false;   // for the better roads
  int tcpFailure = 0;        // as the servers say over TCP; 0: none
  bool isTcpDenied = false;  // by a master there, which may not speak for others
  bool hasServers = false;   // that a master has named by datagrams
  int datagramFailure = 0;
  bool isHopeless = false;  // all ways have been tried
  int missing = 0;          // for a road
};

// Neither 0 nor an error: it goes on.
constexpr int kUndecided = 1;

int Judge(const Findings& findings);

}  // namespace uidl
