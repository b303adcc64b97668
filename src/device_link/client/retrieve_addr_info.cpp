#include "device_link/client/retrieve_addr_info.h"

#include "base/log.h"
#include "base/settings.h"
#include "base/socket.h"

namespace device_link {
namespace {

std::nullopt_t NotAvailable(const char* address, const std::string& id) {
  base::deviceLog(base::kLogResult, "look-up of the %s of %s: not available", address, id.c_str());
  return std::nullopt;
}

}  // namespace

RetrieveAddrInfo::Address RetrieveAddrInfo::GetYoraAddr(const std::string& id, const Stop&) {
  return NotAvailable("cloud server", id);
}
RetrieveAddrInfo::Address RetrieveAddrInfo::GetLocalTcpAddr(const std::string& id, const Stop&) {
  return NotAvailable("local address", id);
}
RetrieveAddrInfo::Address RetrieveAddrInfo::GetBubbleAddr(const std::string& id, const Stop&) {
  return NotAvailable("bubble address", id);
}
RetrieveAddrInfo::Address RetrieveAddrInfo::GetTcptProxy(const std::string&, const Stop&) {
  const base::Settings& settings = base::settings();
  if (settings.relayProxyHost.empty()) return std::nullopt;
  return base::ResolveIpv4(settings.relayProxyHost, settings.relayProxyPort);
}

}  // namespace device_link
