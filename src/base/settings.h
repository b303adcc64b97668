// Every host, port and key that an installation or a test may want to change.
#pragma once

#include <cstdint>
#include <string>

#include "base/digest.h"

namespace base {

struct Settings {
  // Deciphers the verify tokens of pages; whoever makes the tokens has the same key.
  AesKey tokenKey{};
  std::string relayProxyHost;  // WebSocket relays
  uint16_t relayProxyPort = 81;
  // The Host line of the record search that is sent through a device's own link.
  std::string recordSearchHost = "127.0.0.1";
};

// Set before the first connect; read by any thread.
const Settings& settings();
void SetSettings(Settings settings);

}  // namespace base
