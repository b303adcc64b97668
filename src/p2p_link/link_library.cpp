#include "p2p_link/link_library.h"

#include <cstdlib>

#include "base/socket.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

// Reads an IPv4 address that can be followed by a colon and a port. Returns nullopt for host names.
std::optional<sockaddr_in> ParseServerAddress(const std::string& text, uint16_t defaultPort) {
  const size_t colon = text.find(':');
  const uint16_t port =
      colon == text.npos ? defaultPort : static_cast<uint16_t>(std::atoi(text.c_str() + colon + 1));
  return base::ParseIpv4(text.substr(0, colon), port);
}

}  // namespace

void LinkLibrary::SetAllowedLinkType(int type) {
  linkLog(base::kLogResult, "linktype:%d", type);
  ChangeOptions([&](LinkOptions& options) { options.linkType = static_cast<LinkType>(type); });
}

void LinkLibrary::SetClientInfo(const iot_client_info_t& client) {
  const auto log = [](const char* name, const auto& text) {
    linkLog(base::kLogResult, "%16s:%s", name, ReadTextField(text).c_str());
  };
  log("user_name", client.user_name);
  log("phone_model", client.phone_model);
  log("system_name", client.system_name);
  log("system_version", client.system_version);
  log("app_name", client.app_name);
  log("app_version", client.app_version);
  log("network_type", client.network_type);
  log("network_provider", client.network_provider);
  ChangeOptions([&](LinkOptions& options) { options.clientInfo = client; });
}

void LinkLibrary::SetRelayServer(const std::string& address) {
  linkLog(base::kLogResult, "tursvr=%s", address.c_str());
  if (const auto relay = ParseServerAddress(address, 19999)) {
    ChangeOptions([&](LinkOptions& options) { options.relay = relay; });
  }
}

void LinkLibrary::SetGateway(const std::string& address) {
  linkLog(base::kLogResult, "ngw=%s", address.c_str());
  if (const auto gateway = ParseServerAddress(address, 80)) {
    ChangeOptions([&](LinkOptions& options) { options.gateway = gateway; });
  }
}

}  // namespace p2p_link
