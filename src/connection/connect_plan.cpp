#include "connection/connect_plan.h"

#include <cstdlib>

namespace connection {
namespace {

// The library p2p_link doesn't support devices whose id has this length or more.
constexpr size_t kMinLongIdSize = 16;
constexpr int kUseOtherLibrary = -12;
constexpr int kLinkFailure = -13;
constexpr int kFailure = -1;

}  // namespace

Target ParseConnectString(std::string_view connstr, std::string_view verify) {
  Target target;
  if (const size_t colon = connstr.find(':'); colon == std::string_view::npos) {
    target.id = connstr;
  } else {
    target.address = connstr.substr(0, colon);
    target.port = static_cast<uint16_t>(std::atoi(std::string(connstr.substr(colon + 1)).c_str()));
  }
  if (const size_t colon = verify.find(':'); colon == std::string_view::npos) {
    target.token = verify;
  } else {
    target.user = verify.substr(0, colon);
    const std::string_view rest = verify.substr(colon + 1);
    target.password = rest.substr(0, rest.find(':'));
  }
  return target;
}

ConnectPlan PlanConnect(const Target& target) {
  if (target.id.size() >= kMinLongIdSize) return {.library = DeviceLibrary::kDeviceLink};

  const bool direct = target.port == 80 && !target.address.empty();
  return {.library = direct ? DeviceLibrary::kDeviceLink : DeviceLibrary::kP2pLink,
          .isPortSupported = target.port == 0 || target.port == 80 || target.port == 10000,
          .usesToken = !target.token.empty(),
          .hasFallback = true};
}

bool IsSameDevice(const Target& a, const Target& b) {
  return a.address == b.address && a.port == b.port && a.id == b.id;
}

bool ConnectPlan::ShouldFallBack(int connectResult) const {
  if (!hasFallback) return false;
  if (connectResult == kUseOtherLibrary) return true;
  return !usesToken && (connectResult == kLinkFailure || connectResult == kFailure);
}

}  // namespace connection
