// Decides how to connect to a device: parses the strings of the page's connect command, and chooses
// the device library.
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

// Parses the strings of a connect command. "connectString" has the form "address:port", or is a
// device id. "credentials" has the form "user:password", or is a login token.
Target ParseConnectString(std::string_view connectString, std::string_view credentials);

enum class DeviceLibrary {
  kDeviceLink,
  kP2pLink,
  kP2pLinkOwnSession,  // p2p_link with a session for each connection; never chosen by PlanConnect
  kUidlDevices,        // for devices that an online check has found; never chosen by PlanConnect
};

struct ConnectPlan {
  DeviceLibrary library = DeviceLibrary::kDeviceLink;
  // If false, the library doesn't support the port, and the attempt to connect fails with -1.
  bool isPortSupported = true;
  // If true, connect2 connects with the token. Otherwise, connect3 connects and loginP2P logs in.
  bool usesToken = false;
  // If true, device_link may be tried after the first attempt to connect has failed. The error code
  // decides this; see ShouldTryDeviceLink.
  bool canFallBackToDeviceLink = false;

  bool ShouldTryDeviceLink(int connectResult) const;
};

ConnectPlan PlanConnect(const Target& target);

}  // namespace connection
