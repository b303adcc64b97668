// Finds out by a device's id where it can be reached.
#pragma once

#include "base/socket.h"
#include "discovery/cloud_server.h"
#include "discovery/lan_address.h"
#include "discovery/shared_lookup.h"

// Each look-up returns once it has an answer, or soon after stop has become true. Connections that
// ask for one device at the same time share one question.
class RetrieveAddrInfo {
 public:
  using Address = discovery::Address;
  using Stop = discovery::Stop;

  // Lives as long as the process.
  static RetrieveAddrInfo& singleton();

  RetrieveAddrInfo();
  virtual ~RetrieveAddrInfo() = default;

  virtual Address GetYoraAddr(const std::string& id, const Stop& stop);      // its cloud server
  virtual Address GetLocalTcpAddr(const std::string& id, const Stop& stop);  // its SOUP port
  virtual Address GetLocalRuxAddr(const std::string& id, const Stop& stop);  // the same over RUX
  // On the local network or, unless the cloud finds out that it is offline, as its router lets it be
  // reached from outside. None for a device that speaks SOUP here: that way is the better one.
  virtual Address GetBubbleAddr(const std::string& id, const Stop& stop, const Stop& isOffline);
  // The WebSocket relay's address as text, since it may be an IPv6 one.
  virtual std::optional<std::string> GetTcptProxy(const std::string& id, const Stop& stop);
  // What the routers at both ends are like (base::NatType), as far as it is known by now.
  virtual void GetNatType(const std::string& id, int* local, int* peer);

  // After a change of network.
  void Forget();

 private:
  static constexpr std::chrono::seconds kServerAge{301};
  static constexpr std::chrono::seconds kDeviceAge{3};

  Address FindPublicBubble(const std::string& id, const Stop& stop);

  // In the order of their need for each other.
  discovery::HostNames names_;
  discovery::SharedLookup<std::optional<std::string>> relayProxies_;  // by their names
  // By the server that finds it out.
  discovery::SharedLookup<std::optional<int>> natTypes_;
  discovery::CloudServers servers_{names_};
  // A device may move to another server, and a server may have been away.
  discovery::SharedLookup<Address> cloudServers_{
      {.age = kDeviceAge, .handsOutTheLast = true},
      [this](const std::string& id, const Stop& stop) { return servers_.Find(id, stop); }};
  // Devices come and go on the local network. One that isn't there is asked for once a connect.
  discovery::SharedLookup<discovery::SoupAddresses> soup_{
      {.age = kDeviceAge, .keepsFailures = true}, discovery::FindSoup};
  discovery::SharedLookup<Address> bubble_{{.age = kDeviceAge, .keepsFailures = true},
                                           discovery::FindBubble};
  discovery::SharedLookup<Address> publicBubble_{
      {.age = kDeviceAge, .keepsFailures = true},
      [this](const std::string& id, const Stop& stop) { return FindPublicBubble(id, stop); }};
};
