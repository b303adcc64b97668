// Decides how to connect to a device: parses the strings of the page's connect command, and chooses
// the device library.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace connection {

struct Target {
  // The device is given either by its address and port, or by its id.
  std::string address;
  uint16_t port = 0;
  std::string id;
  // The login uses either a token, or a user with a password.
  std::string token;
  std::string user;
  std::string password;
};

bool IsSameDevice(const Target& a, const Target& b);

// Parses the strings of a connect command. "connectString" has the form "address:port", or is a
// device id. "credentials" has the form "user:password", or is a login token.
Target ParseConnectString(std::string_view connectString, std::string_view credentials);

enum class DeviceLibrary {
  kDeviceLink,
  kP2pLink,
  // Uses p2p_link like kP2pLink, but each connection has its own session. PlanConnect never chooses
  // this value.
  kP2pLinkOwnSession,
  // Reaches only devices that the function roza_online has already found. PlanConnect never chooses
  // this value.
  kUidlDevices,
};

struct ConnectPlan {
  DeviceLibrary library = DeviceLibrary::kDeviceLink;
  // Whether the library can connect to the device's port (Target::port). If not, the library isn't
  // tried, and the attempt counts as failed with the result -1.
  bool isPortSupported = true;
  // Whether to log in with a token (connect2) instead of a user and a password (connect3, then
  // loginP2P).
  bool usesToken = false;
  // Whether device_link may be tried if this library can't connect; see ShouldTryDeviceLink.
  bool canFallBackToDeviceLink = false;

  bool ShouldTryDeviceLink(int connectResult) const;
};

ConnectPlan PlanConnect(const Target& target);

}  // namespace connection
