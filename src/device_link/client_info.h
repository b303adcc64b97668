// Stores what the application reports about itself, for example its version. The library sends this
// information to devices when it logs in, and to cloud servers.
#pragma once

#include <string>

namespace device_link {

inline constexpr char kLibraryVersion[] = "0.9.17";

class ClientInfo {
 public:
  enum Index { kNatType, kClientType, kImei, kIsp, kBundleId, kVersion, kLibraryVersion };

  // Sets one field. If the text is too long, only its beginning is stored. Returns 0, or -1 if
  // "text" is null.
  static int SetClientInfo(const char* text, Index index);
  static std::string GetClientInfo(Index index);
};

}  // namespace device_link
