// Asks the local network for one device by its id.
#pragma once

#include <netinet/in.h>

#include <optional>
#include <string>

#include "discovery/shared_lookup.h"

namespace discovery {

using Address = std::optional<sockaddr_in>;

Address WithPort(Address address, uint16_t port);

// Where the device speaks the bubble protocol.
Address FindBubble(const std::string& id, const Stop& stop);

// Where it speaks SOUP. It is there when one of the two is known.
struct SoupAddresses {
  Address tcp;
  Address rux;

  explicit operator bool() const { return tcp || rux; }
};
SoupAddresses FindSoup(const std::string& id, const Stop& stop);

}  // namespace discovery
