#include "discovery/retrieve_addr_info.h"

#include "base/log.h"
#include "base/nat_type.h"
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

// Nothing when the test fails.
std::optional<int> FindNatType(const std::string& server, const std::atomic<bool>&) {
  const int type = base::GetNatType(server);
  base::deviceLog(base::kLogDetail, "RAI Detected NatType:%s", base::GetNatTypeStr(type));
  return type == base::kNatUnknown ? std::nullopt : std::optional(type);
}

}  // namespace

RetrieveAddrInfo::RetrieveAddrInfo()
    : natTypes_({.age = kServerAge, .keepsNothing = true, .handsOutTheLast = true}, FindNatType) {}

RetrieveAddrInfo& RetrieveAddrInfo::singleton() {
  static RetrieveAddrInfo& service = *new RetrieveAddrInfo;
  return service;
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetYoraAddr(const std::string& id, const Stop& stop) {
  if (!CanBeFound(id)) return std::nullopt;
  return Tell("cloud server", id, cloudServers_.Get(id, stop));
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetLocalTcpAddr(const std::string& id,
                                                            const Stop& stop) {
  if (!CanBeFound(id)) return std::nullopt;
  bubble_.Known(id);  // asked for side by side: who finds none here wants the other
  return Tell("SOUP on the local network", id, soup_.Get(id, stop).tcp);
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetLocalRuxAddr(const std::string& id,
                                                            const Stop& stop) {
  if (!CanBeFound(id)) return std::nullopt;
  return Tell("RUX on the local network", id, soup_.Get(id, stop).rux);
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetBubbleAddr(const std::string& id, const Stop& stop) {
  if (!CanBeFound(id)) return std::nullopt;
  bubble_.Known(id);
  if (soup_.Get(id, stop)) return std::nullopt;
  Address address = bubble_.Get(id, stop);
  if (!address) address = publicBubble_.Get(id, stop);
  return Tell("bubble address", id, address);
}

RetrieveAddrInfo::Address RetrieveAddrInfo::FindPublicBubble(const std::string& id,
                                                             const Stop& stop) {
  const Address server = cloudServers_.Get(id, stop);
  return server ? discovery::FindPublicBubble(id, *server, stop) : std::nullopt;
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetTcptProxy(const std::string&, const Stop& stop) {
  const base::Settings& settings = base::settings();
  if (settings.relayProxyHost.empty()) return std::nullopt;
  return discovery::WithPort(names_.Get(settings.relayProxyHost, stop), settings.relayProxyPort);
}

// No message tells the device's own.
void RetrieveAddrInfo::GetNatType(const std::string&, int* local, int* peer) {
  const std::string& server = base::settings().stunServer;
  *local = server.empty() ? base::kNatUnknown : natTypes_.Known(server).value_or(base::kNatUnknown);
  *peer = base::kNatUnknown;
}

void RetrieveAddrInfo::Forget() {
  names_.Forget();
  natTypes_.Forget();
  cloudServers_.Forget();
  soup_.Forget();
  bubble_.Forget();
  publicBubble_.Forget();
}
