// Finds out which datagrams from the internet this machine's router accepts. This decides whether
// hole punching can work. The test requires a STUN server (RFC 3489).
#pragma once

#include <string>

namespace base {

enum NatType {
  kNatUnknown = -1,        // the STUN server didn't answer, or a firewall blocks datagrams
  kNatFullCone = 0,        // every host on the internet can send datagrams to this machine
  kNatRestricted = 1,      // only hosts that this machine has contacted can send datagrams to it
  kNatPortRestricted = 2,  // like kNatRestricted, but only from the port that was contacted
  kNatSymmetric = 3,       // the router uses a different public port for each destination
};

// Returns a value of NatType. Can take several seconds. The STUN server is given as "host" or
// "host:port". The port must be from 1024 to 65534, and the default is 3478.
int GetNatType(const std::string& stunServer);
// Returns a short name, such as "SYM" for kNatSymmetric.
const char* GetNatTypeStr(int type);

}  // namespace base
