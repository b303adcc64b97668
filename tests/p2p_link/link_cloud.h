// Simulates the servers that connect clients with devices: an address gateway, a P2P server and a
// relay. They know only one device.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "base/clock.h"
#include "test_devices/camera.h"
#include "test_devices/link_device.h"
#include "test_devices/tcp_server.h"

class LinkCloud {
 public:
  static constexpr uint32_t kDeviceKey = 501;  // key of the device's connection to the P2P server

  struct Options {
    std::string host = "127.0.0.1";  // the address of all servers
    bool allowsHolePunching = true;
    bool hasRelay = true;     // if false, the P2P server relays the links itself
    std::string deviceError;  // if not empty, the gateway refuses devices with this error code
    bool refusesFirstNonce = false;  // as if the P2P server had already sent a newer nonce
    bool refusesFirstLogin = false;
    bool closesDeviceLinks = false;  // closes the links of devices that try to log in
    bool reusesSession = false;      // all links to the device have the same session and keys
  };
  explicit LinkCloud(Options options);
  LinkCloud() : LinkCloud(Options{}) {}

  uint16_t gatewayPort() const { return gateway_.port(); }
  // Closes the device's connection to the P2P server.
  void DropDeviceConnection() { server_.DropConnections(); }
  // Sends a close message to the device, but doesn't close the connection.
  void CloseDeviceLink();
  bool WaitForEmptyRelay() { return relay_.WaitForLinks(0, std::chrono::seconds(20)); }

  // Contains the requests to the gateway, a text such as "wrong relay request" for each message to
  // the P2P server that has a wrong format, and "close message" for each close message of the
  // device.
  test_devices::RequestLog log;

 private:
  struct Gateway;

  // The connections to the client and to the device between which a server forwards packets.
  struct RelayedLink {
    std::weak_ptr<test_devices::LinkClient> client;
    std::weak_ptr<test_devices::LinkClient> device;
  };
  using Links = std::map<uint32_t, RelayedLink>;  // the keys are session numbers

  sockaddr_in MakeAddress(uint16_t port) const;
  std::string MakeGatewayResponse(const std::string& request);
  bool OnServerPacket(test_devices::LinkClient& from, std::string_view packet);
  void OnDevicePacket(test_devices::LinkClient& device, uint32_t command, uint32_t value,
                      std::string_view payload);
  // Sends a packet. Does nothing if the connection is already closed.
  static void SendIfConnected(const std::weak_ptr<test_devices::LinkClient>& to, uint32_t session,
                              uint32_t command, uint32_t value, std::string_view payload,
                              int32_t code = 0);
  bool RelayPacket(Links& links, test_devices::LinkClient& from, std::string_view packet);

  const Options options_;
  // The latest session number that the gateway has assigned. The numbers start so high that they
  // don't fit into a signed 32-bit integer, because session numbers can use all 32 bits. The first
  // number is random, because tests that run at the same time must not use the same sessions.
  // Otherwise, punch messages to the ports next to a device's port could connect a client to the
  // device of another test.
  std::atomic<uint32_t> lastSession_ = 4'000'000'000 + base::RandomNumber() % 200'000'000;

  // Each of these members is used only by the thread of one server:
  std::weak_ptr<test_devices::LinkClient> device_;  // set after the device has logged in
  int nonceCount_ = 0;
  bool hasRefusedLogin_ = false;
  Links serverLinks_;
  Links relayLinks_;

  test_devices::LinkDevice relay_;
  test_devices::LinkDevice server_;
  test_devices::TcpServer gateway_;
};
