// Finds the cloud server with which a device is registered, and gets the device's public address
// from this server.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "discovery/lan_address.h"
#include "discovery/shared_lookup.h"

namespace discovery {

// Resolves host names and caches the addresses. The port of these addresses is 0.
using HostAddresses = SharedLookup<Address>;

// Finds the cloud server with which a device is registered. Thread-safe.
class CloudServerFinder {
 public:
  explicit CloudServerFinder(HostAddresses& hostAddresses) : hostAddresses_(hostAddresses) {}

  // Returns the address of the device's cloud server, or nullopt if no server knows the device.
  //
  // First queries the gateway, a server that knows the cloud servers of many devices. If this
  // fails, queries all cloud servers, and chooses the one with which the device has registered
  // last.
  Address FindServerOfDevice(const std::string& deviceId, const Stop& stop);

 private:
  // The addresses of all cloud servers, or nullopt if the list can't be downloaded.
  using ServerList = std::optional<std::vector<sockaddr_in>>;

  ServerList FetchServerList(const std::string& host, const Stop& stop);

  HostAddresses& hostAddresses_;
  // The lists of cloud servers. The key is the host from which a list was downloaded. After a
  // successful download, the list isn't downloaded again.
  SharedLookup<ServerList> serverLists_{
      {.maxAge = std::chrono::hours(24 * 365)},
      [this](const std::string& host, const Stop& stop) { return FetchServerList(host, stop); }};
};

// Asks the device's cloud server for the public address at which the device accepts connections
// with the bubble protocol. Returns nullopt if the server doesn't answer, or if the device can't be
// reached from the internet.
Address FindPublicDeviceAddress(const std::string& deviceId, const sockaddr_in& cloudServer,
                                const Stop& stop);

}  // namespace discovery
