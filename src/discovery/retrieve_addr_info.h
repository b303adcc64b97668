// Finds the addresses at which a device can be reached, by the device's id.
#pragma once

#include "base/socket.h"
#include "discovery/cloud_server.h"
#include "discovery/lan_address.h"
#include "discovery/shared_lookup.h"

// Searches for addresses and caches the results for a short time. A function with a stop flag
// blocks until the search has ended or the flag becomes true, and returns nullopt if it has found
// no address. When several threads look for the same device at the same time, they share one
// search.
class RetrieveAddrInfo {
 public:
  using Address = discovery::Address;
  using Stop = discovery::Stop;

  // Returns the object that all connections share. It is never destroyed.
  static RetrieveAddrInfo& singleton();

  RetrieveAddrInfo();
  virtual ~RetrieveAddrInfo() = default;

  // Returns the address of the cloud server with which the device is registered.
  virtual Address GetYoraAddr(const std::string& id, const Stop& stop);
  // Return the device's address on the local network for the SOUP protocol, over TCP or over RUX.
  virtual Address GetLocalTcpAddr(const std::string& id, const Stop& stop);
  virtual Address GetLocalRuxAddr(const std::string& id, const Stop& stop);
  // Returns the device's address for the bubble protocol: on the local network or, if the device
  // isn't there, its public address. Stops searching for a public address when isOffline becomes
  // true. Returns nullopt if the device supports SOUP on the local network, which is the better
  // protocol.
  virtual Address GetBubbleAddr(const std::string& id, const Stop& stop, const Stop& isOffline);
  // Returns the IP address of the WebSocket relay as text, because it can be an IPv6 address.
  virtual std::optional<std::string> GetTcptProxy(const std::string& id, const Stop& stop);
  // Sets the type of this machine's router (base::NatType) and of the device's router. Doesn't
  // wait: a type that isn't known yet is kNatUnknown.
  virtual void GetNatType(const std::string& id, int* local, int* peer);

  // Removes all cached addresses. To be called when this machine has changed to another network.
  void ClearCaches();

 private:
  static constexpr std::chrono::seconds kMaxServerAge{301};
  static constexpr std::chrono::seconds kMaxDeviceAge{3};

  Address FindPublicBubbleAddress(const std::string& id, const Stop& stop);

  // The order of these members matters: each uses only members above it.
  discovery::HostAddresses hostAddresses_;
  // Addresses of WebSocket relays, by host name.
  discovery::SharedLookup<std::optional<std::string>> relayProxies_;
  // The type of this machine's router, by the STUN server that is used to find it out.
  discovery::SharedLookup<std::optional<int>> natTypes_;
  discovery::CloudServerFinder cloudServerFinder_{hostAddresses_};
  // The cloud server of each device, by device id. Results are cached only briefly, because a
  // device can move to another server.
  discovery::SharedLookup<Address> cloudServers_{
      {.maxAge = kMaxDeviceAge, .returnsStaleAnswers = true},
      [this](const std::string& id, const Stop& stop) {
        return cloudServerFinder_.FindServerOfDevice(id, stop);
      }};
  // Addresses by device id. Devices can join and leave the local network at any time, so these
  // results are cached only briefly. Failures are cached too: otherwise each connection attempt
  // would search several times for a device that isn't there.
  discovery::SharedLookup<discovery::SoupAddresses> soupAddresses_{
      {.maxAge = kMaxDeviceAge, .cachesFailures = true}, discovery::FindSoupAddresses};
  discovery::SharedLookup<Address> bubbleAddresses_{
      {.maxAge = kMaxDeviceAge, .cachesFailures = true}, discovery::FindBubbleAddress};
  discovery::SharedLookup<Address> publicBubbleAddresses_{
      {.maxAge = kMaxDeviceAge, .cachesFailures = true},
      [this](const std::string& id, const Stop& stop) {
        return FindPublicBubbleAddress(id, stop);
      }};
};
