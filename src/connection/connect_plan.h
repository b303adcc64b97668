// Decides how to connect to a device: reads the page's connect strings and chooses the device
// library.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace connection {

struct Target {
  // Either an address with its port, or a device id.
  std::string address;
  uint16_t port = 0;
  std::string id;
  // Either a token, or a user with a password.
  std::string token;
  std::string user;
  std::string password;
};

bool IsSameDevice(const Target& a, const Target& b);

// Parses the strings of a connect command. connstr: "address:port" or a device id. verify:
// "user:password" or a token.
Target ParseConnectString(std::string_view connstr, std::string_view verify);

enum class DeviceLibrary {
  kDeviceLink,
  kP2pLink,
  kP2pLinkOwnSession,  // each connection has its own session; PlanConnect never chooses this
  kUidlDevices,        // devices that the online check has found; PlanConnect never chooses this
};

struct ConnectPlan {
  DeviceLibrary library = DeviceLibrary::kDeviceLink;
  // If false, the library doesn't support the port. This counts as the connect result -1.
  bool isPortSupported = true;
  // If true, connect2 connects with the token. Otherwise, connect3 connects and loginP2P logs in.
  bool usesToken = false;
  // If true, device_link is tried next when ShouldFallBack returns true for the connect result.
  bool hasFallback = false;

  bool ShouldFallBack(int connectResult) const;
};

ConnectPlan PlanConnect(const Target& target);

}  // namespace connection
