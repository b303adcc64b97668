// Finds out by a device's id where it can be reached.
#pragma once

#include "discovery/cloud_server.h"
#include "discovery/lan_address.h"
#include "discovery/shared_lookup.h"

// Each look-up returns once it has an answer, or soon after stop has become true. Connections that
// ask for one device at the same time share one question.
class RetrieveAddrInfo {
 public:
  using Address = discovery::Address;
  using Stop = discovery::Stop;

  virtual ~RetrieveAddrInfo() = default;

  virtual Address GetYoraAddr(const std::string& id, const Stop& stop);      // its cloud server
  virtual Address GetLocalTcpAddr(const std::string& id, const Stop& stop);  // its SOUP port
  // On the local network, or as its router lets it be reached from outside. None for a device that
  // speaks SOUP here: that way is the better one.
  virtual Address GetBubbleAddr(const std::string& id, const Stop& stop);
  virtual Address GetTcptProxy(const std::string& id, const Stop& stop);  // the WebSocket relay

 private:
  Address FindBubble(const std::string& id, const Stop& stop);

  // Devices come and go on the local network; the cloud's servers stay.
  discovery::SharedLookup<Address> cloudServers_{discovery::FindCloudServer,
                                                 std::chrono::minutes(5)};
  discovery::SharedLookup<discovery::SoupAddresses> soup_{discovery::FindSoup,
                                                          std::chrono::seconds(3)};
  discovery::SharedLookup<Address> bubble_{
      [this](const std::string& id, const Stop& stop) { return FindBubble(id, stop); },
      std::chrono::seconds(3)};
};
