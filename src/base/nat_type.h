// Finds out with a STUN server (RFC 3489) which datagrams this machine's router lets in from the
// internet. This decides whether hole punching can work.
#pragma once

#include <string>

namespace base {

enum NatType {
  kNatUnknown = -1,        // the server didn't answer, or a firewall blocks datagrams
  kNatFullCone = 0,        // the router lets in datagrams from any host, or there is no router
  kNatRestricted = 1,      // lets in datagrams only from hosts that this machine has sent to
  kNatPortRestricted = 2,  // like kNatRestricted, but the sender's port must match too
  kNatSymmetric = 3,       // the router uses a different public port for each destination
};

// Returns the NatType. Blocks for up to several seconds. The server is given as "host" or
// "host:port" with a port from 1024 to 65534; the default port is 3478.
int GetNatType(const std::string& server);
const char* GetNatTypeStr(int type);

}  // namespace base
