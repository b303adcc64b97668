// Finds the cloud server with which a device is registered, and gets the device's public address
// from this server.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "discovery/lan_address.h"
#include "discovery/shared_lookup.h"

namespace discovery {

// Looks up the IP addresses of hosts by their names. The port in the result is 0.
using HostAddresses = SharedLookup<Address>;

// Finds out with which cloud server a device is registered.
class CloudServerFinder {
 public:
  explicit CloudServerFinder(HostAddresses& hostAddresses) : hostAddresses_(hostAddresses) {}

  // Returns the address of the device's cloud server, or nullopt if no server knows the device.
  // Asks the gateway first. If the gateway doesn't know the device, asks all cloud servers and
  // chooses the server with the newest registration.
  Address FindServerOfDevice(const std::string& deviceId, const Stop& stop);

 private:
  // The addresses of all cloud servers, or nullopt if the list can't be downloaded.
  using ServerList = std::optional<std::vector<sockaddr_in>>;

  ServerList FetchServerList(const std::string& host, const Stop& stop);

  HostAddresses& hostAddresses_;
  // The downloaded lists, by the host that they come from. After a successful download, a list
  // isn't downloaded again.
  SharedLookup<ServerList> serverLists_{
      {.maxAge = std::chrono::hours(24 * 365)},
      [this](const std::string& host, const Stop& stop) { return FetchServerList(host, stop); }};
};

// Asks the cloud server for the public address at which the device accepts connections with the
// bubble protocol. Returns nullopt if the server doesn't answer or the device's router has no open
// port.
Address FindPublicBubbleAddress(const std::string& deviceId, const sockaddr_in& cloudServer,
                                const Stop& stop);

}  // namespace discovery
