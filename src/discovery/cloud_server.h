// Finds the cloud server that a device is registered with, and asks it where the device is.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "discovery/lan_address.h"
#include "discovery/shared_lookup.h"

namespace discovery {

// The addresses of hosts by their names; the ports are 0.
using HostNames = SharedLookup<Address>;

class CloudServers {
 public:
  explicit CloudServers(HostNames& names) : names_(names) {}

  // The gateway knows it, or the servers themselves do: the newest registration counts.
  Address Find(const std::string& id, const Stop& stop);

 private:
  // Nothing when the host can't be asked.
  using List = std::optional<std::vector<sockaddr_in>>;

  List FetchList(const std::string& host, const Stop& stop);

  HostNames& names_;
  // By the host that has it. It is asked once.
  SharedLookup<List> lists_{
      {.age = std::chrono::hours(24 * 365)},
      [this](const std::string& host, const Stop& stop) { return FetchList(host, stop); }};
};

// The public address at which the device's router lets the bubble protocol in.
Address FindPublicBubble(const std::string& id, const sockaddr_in& cloudServer, const Stop& stop);

}  // namespace discovery
