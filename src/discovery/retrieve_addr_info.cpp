#include "discovery/retrieve_addr_info.h"

#include "base/log.h"
#include "base/settings.h"
#include "base/socket.h"

namespace {

// Devices whose ids have this length are found by another network of servers.
constexpr size_t kUidlIdLength = 20;

bool CanBeFound(const std::string& id) {
  return !id.empty() && id.size() != kUidlIdLength;
}

RetrieveAddrInfo::Address Tell(const char* what, const std::string& id,
                               const RetrieveAddrInfo::Address& address) {
  if (address) {
    base::deviceLog(base::kLogDetail, "[%s] %s: <%s:%hu>", id.c_str(), what,
                    base::AddressText(*address).c_str(), ntohs(address->sin_port));
  } else {
    base::deviceLog(base::kLogDetail, "[%s] %s: none found", id.c_str(), what);
  }
  return address;
}

}  // namespace

RetrieveAddrInfo::Address RetrieveAddrInfo::GetYoraAddr(const std::string& id, const Stop& stop) {
  if (!CanBeFound(id)) return std::nullopt;
  return Tell("cloud server", id, cloudServers_.Get(id, stop));
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetLocalTcpAddr(const std::string& id,
                                                            const Stop& stop) {
  if (!CanBeFound(id)) return std::nullopt;
  return Tell("SOUP on the local network", id, soup_.Get(id, stop).tcp);
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetBubbleAddr(const std::string& id, const Stop& stop) {
  if (!CanBeFound(id) || soup_.Get(id, stop)) return std::nullopt;
  return Tell("bubble address", id, bubble_.Get(id, stop));
}

RetrieveAddrInfo::Address RetrieveAddrInfo::FindBubble(const std::string& id, const Stop& stop) {
  if (const Address local = discovery::FindBubble(id, stop)) return local;
  const Address server = cloudServers_.Get(id, stop);
  return server ? discovery::FindPublicBubble(id, *server, stop) : std::nullopt;
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetTcptProxy(const std::string&, const Stop&) {
  const base::Settings& settings = base::settings();
  if (settings.relayProxyHost.empty()) return std::nullopt;
  return base::ResolveIpv4(settings.relayProxyHost, settings.relayProxyPort);
}
