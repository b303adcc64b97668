// What the router in front of this machine lets in, found out with a STUN server (RFC 3489).
#pragma once

#include <string>

namespace base {

enum NatType {
  kNatUnknown = -1,        // blocked, or no answer
  kNatFullCone = 0,        // datagrams from anybody, as without a router
  kNatRestricted = 1,      // from addresses that have been written to
  kNatPortRestricted = 2,  // from ports that have been written to
  kNatSymmetric = 3,       // and every partner sees another port
};

// The server is a host, with a port from 1024 to 65534 behind a colon if it isn't 3478. Takes up to
// some seconds.
int GetNatType(const std::string& server);
const char* GetNatTypeStr(int type);

}  // namespace base
