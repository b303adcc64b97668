#include "connection/connect_plan.h"

#include <cstdlib>

#include "p2p_link/client_session.h"

namespace connection {
namespace {

// The library p2p_link doesn't support devices whose id has this many characters or more.
constexpr size_t kMinLongIdSize = 16;
constexpr int kFailure = -1;

}  // namespace

Target ParseConnectString(std::string_view connectString, std::string_view credentials) {
  Target target;
  if (const size_t colon = connectString.find(':'); colon == std::string_view::npos) {
    target.id = connectString;
  } else {
    target.address = connectString.substr(0, colon);
    target.port =
        static_cast<uint16_t>(std::atoi(std::string(connectString.substr(colon + 1)).c_str()));
  }
  if (const size_t colon = credentials.find(':'); colon == std::string_view::npos) {
    target.token = credentials;
  } else {
    target.user = credentials.substr(0, colon);
    const std::string_view rest = credentials.substr(colon + 1);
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
          .canFallBackToDeviceLink = true};
}

bool IsSameDevice(const Target& a, const Target& b) {
  return a.address == b.address && a.port == b.port && a.id == b.id;
}

bool ConnectPlan::ShouldTryDeviceLink(int connectResult) const {
  if (!canFallBackToDeviceLink) return false;
  if (connectResult == p2p_link::kUseOtherLibrary) return true;
  return !usesToken && (connectResult == p2p_link::kLinkFailure || connectResult == kFailure);
}

}  // namespace connection
