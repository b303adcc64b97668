// What the application tells of itself: devices and cloud services hear it with every log-in.
#pragma once

#include <string>

namespace device_link {

inline constexpr char kLibraryVersion[] = "0.9.17";

class ClientInfo {
 public:
  enum Index { kNatType, kClientType, kImei, kIsp, kBundleId, kVersion, kLibraryVersion };

  // 0, or -1 for a null text. Long texts are cut.
  static int SetClientInfo(const char* text, Index index);
  static std::string GetClientInfo(Index index);
};

}  // namespace device_link
