// How a device is reached: what the page's connect strings mean, and which library is asked first.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace connection {

struct Target {
  // Either an address with its port or a device id.
  std::string address;
  uint16_t port = 0;
  std::string id;
  // Either a token or a user with a password.
  std::string token;
  std::string user;
  std::string password;
};

bool IsSameDevice(const Target& a, const Target& b);

// connstr: "address:port" or a device id. verify: "user:password" or a token.
Target ParseConnectString(std::string_view connstr, std::string_view verify);

enum class Library {
  kDeviceLink,
  kP2pLink,
  kP2pLinkAlone,  // with a session for each connection; no plan chooses it
  kUidlDevices,   // with a 20-character id, found before; no plan chooses it
};

struct ConnectPlan {
  Library library = Library::kDeviceLink;
  bool asked = true;         // false: the library doesn't serve this port, which counts as -1
  bool withToken = false;    // connect2; else connect3 and a log-in
  bool hasFallback = false;  // another try with device_link, where FallsBack says so

  bool FallsBack(int result) const;
};

ConnectPlan PlanConnect(const Target& target);

}  // namespace connection
