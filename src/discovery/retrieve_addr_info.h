// Finds the network addresses of a device whose id is known.
#pragma once

#include "base/socket.h"
#include "discovery/cloud_server.h"
#include "discovery/lan_address.h"
#include "discovery/shared_lookup.h"

// Searches for the addresses of devices and servers, and caches them for a short time. The
// functions with a parameter "stop" block until the search has ended or the flag becomes true. They
// return nullopt if they have found no address. Thread-safe.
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
  // Returns the device's address for the bubble protocol, either on the local network or on the
  // internet. When isOffline becomes true, stops searching for the internet address.
  //
  // Returns nullopt if the device supports SOUP on the local network, because SOUP is better.
  virtual Address GetBubbleAddr(const std::string& id, const Stop& stop, const Stop& isOffline);
  // Returns the IPv4 or IPv6 address of the WebSocket relay. "id" isn't used, because there is one
  // relay for all devices.
  virtual std::optional<std::string> GetTcptProxy(const std::string& id, const Stop& stop);
  // Writes the type of this machine's router to *local, and the type of the device's router to
  // *peer. Both are values of base::NatType. Returns immediately, and writes kNatUnknown if the
  // type isn't known yet.
  virtual void GetNatType(const std::string& id, int* local, int* peer);

  // Removes everything from the caches. Call this when the machine has changed to another network.
  void ClearCaches();

 private:
  static constexpr std::chrono::seconds kMaxServerAge{301};
  static constexpr std::chrono::seconds kMaxDeviceAge{3};

  Address FindPublicDeviceAddress(const std::string& id, const Stop& stop);

  // Don't change the order of these members: some lookups use the members that are declared above
  // them.
  discovery::HostAddresses hostAddresses_;
  // The IP addresses of WebSocket relays. The key is the host name.
  discovery::SharedLookup<std::optional<std::string>> relayProxies_;
  // The type of this machine's router. The key is the STUN server that was used for the test.
  discovery::SharedLookup<std::optional<int>> natTypes_;
  discovery::CloudServerFinder cloudServerFinder_{hostAddresses_};
  // The address of each device's cloud server. The key is the device id. The addresses are cached
  // only briefly, because a device can change to another server.
  discovery::SharedLookup<Address> cloudServers_{
      {.maxAge = kMaxDeviceAge, .returnsStaleAnswers = true},
      [this](const std::string& id, const Stop& stop) {
        return cloudServerFinder_.FindServerOfDevice(id, stop);
      }};
  // The addresses of devices. The key is the device id. Failed searches are cached, too. Otherwise,
  // each connection attempt would search several times for a missing device.
  discovery::SharedLookup<discovery::SoupAddresses> soupAddresses_{
      {.maxAge = kMaxDeviceAge, .cachesFailures = true}, discovery::FindSoupDeviceAddresses};
  discovery::SharedLookup<Address> bubbleAddresses_{
      {.maxAge = kMaxDeviceAge, .cachesFailures = true}, discovery::FindBubbleAddress};
  discovery::SharedLookup<Address> publicBubbleAddresses_{
      {.maxAge = kMaxDeviceAge, .cachesFailures = true},
      [this](const std::string& id, const Stop& stop) {
        return FindPublicDeviceAddress(id, stop);
      }};
};
