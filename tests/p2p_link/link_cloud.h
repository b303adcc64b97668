// The cloud that brings clients and devices together: an address gateway, a server and a relay. It
// knows one device.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "test_devices/camera.h"
#include "test_devices/link_device.h"
#include "test_devices/tcp_server.h"

class LinkCloud {
 public:
  static constexpr uint32_t kDeviceKey = 501;  // of its connection to the server

  struct Options {
    std::string host = "127.0.0.1";  // where it is
    bool allowsHoles = true;
    bool hasRelay = true;            // else the server relays
    std::string deviceError;         // a code that the gateway answers to devices with
    bool refusesFirstNonce = false;  // of its own to a device, as when it has sent a newer one
    bool refusesFirstLogin = false;
    bool hangsUp = false;          // on devices that want to log in
    bool repeatsSessions = false;  // all links to the device have the same session and keys
  };
  explicit LinkCloud(Options options);
  LinkCloud() : LinkCloud(Options{}) {}

  uint16_t gatewayPort() const { return gateway_.port(); }
  // Cuts the device off from its server.
  void DropDevice() { server_.DropConnections(); }
  // The server ends the device's link, but not the connection.
  void SendDeviceAway();
  bool WaitForEmptyRelay() { return relay_.WaitForLinks(0, std::chrono::seconds(20)); }

  // What the gateway was asked, what came to the server in a wrong form ("wrong COMMAND"), and
  // "device leaves".
  test_devices::RequestLog log;

 private:
  struct Gateway;

  // Both ends of the links that one server or relay carries.
  struct Ends {
    std::weak_ptr<test_devices::LinkClient> client;
    std::weak_ptr<test_devices::LinkClient> device;
  };
  using Links = std::map<uint32_t, Ends>;  // by their sessions

  sockaddr_in AddressOf(uint16_t port) const;
  std::string Answer(const std::string& request);
  bool OnServer(test_devices::LinkClient& from, std::string_view packet);
  void OnDevice(test_devices::LinkClient& device, uint32_t command, uint32_t value,
                std::string_view payload);
  // Nothing happens if it has gone.
  static void Send(const std::weak_ptr<test_devices::LinkClient>& to, uint32_t session,
                   uint32_t command, uint32_t value, std::string_view payload, int32_t code = 0);
  bool Relay(Links& links, test_devices::LinkClient& from, std::string_view packet);

  const Options options_;
  std::atomic<uint32_t> sessions_ = 4'000'000'000;  // the last one's number

  // Each used by its own server's thread alone:
  std::weak_ptr<test_devices::LinkClient> device_;  // as it is logged in
  int nonces_ = 0;
  bool hasRefused_ = false;
  Links atServer_;
  Links atRelay_;

  test_devices::LinkDevice relay_;
  test_devices::LinkDevice server_;
  test_devices::TcpServer gateway_;
};
