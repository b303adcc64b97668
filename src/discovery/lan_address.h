// Finds the address of a device on the local network by the device's id.
#pragma once

#include <netinet/in.h>

#include <optional>
#include <string>

#include "discovery/shared_lookup.h"

namespace discovery {

using Address = std::optional<sockaddr_in>;

Address WithPort(Address address, uint16_t port);

// Returns the address at which the device accepts connections with the bubble protocol, or nullopt
// if it isn't found. Takes up to a second.
Address FindBubbleAddress(const std::string& deviceId, const Stop& stop);

// The addresses at which a device accepts connections with the SOUP protocol, over TCP and over
// RUX. The device may support only one of them. If both are missing, the device wasn't found.
struct SoupAddresses {
  Address tcp;
  Address rux;

  explicit operator bool() const { return tcp || rux; }
};
SoupAddresses FindSoupAddresses(const std::string& deviceId, const Stop& stop);

}  // namespace discovery
