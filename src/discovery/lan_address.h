// Finds the address of a device on the local network by the device's id.
#pragma once

#include <netinet/in.h>

#include <optional>
#include <string>

#include "discovery/shared_lookup.h"

namespace discovery {

using Address = std::optional<sockaddr_in>;

Address ReplacePort(Address address, uint16_t port);

// Searches the local network for a device. Returns the address at which it accepts connections with
// the bubble protocol, or nullopt if it doesn't answer within a second.
Address FindBubbleAddress(const std::string& deviceId, const Stop& stop);

// The addresses at which a device accepts connections with the SOUP protocol, over TCP and over
// RUX. An address is nullopt if the device doesn't support this kind of connection or wasn't found.
struct SoupAddresses {
  Address tcp;
  Address rux;

  explicit operator bool() const { return tcp || rux; }
};
// Searches the local network for a device. Takes up to half a second.
SoupAddresses FindSoupDeviceAddresses(const std::string& deviceId, const Stop& stop);

}  // namespace discovery
