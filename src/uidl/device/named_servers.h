// What masters tell a device that asks for its servers, by datagrams or over connections.
#pragma once

#include "uidl/connect/masters.h"

namespace uidl {

struct NamedServers {
  std::vector<sockaddr_in> addresses;
  int failure = 0;  // why the device can't log in, as this master has it; others may name servers
  sockaddr_in seen{};  // this side, from there
};

// Keeps what the master tells of the device and of this application.
NamedServers HearMaster(Kit& kit, const std::string& uid, const Message& answer, bool needsAdvance);

}  // namespace uidl
