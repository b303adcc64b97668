#include "discovery/retrieve_addr_info.h"

#include "base/log.h"
#include "base/nat_type.h"
#include "base/never_destroyed_singleton.h"
#include "base/settings.h"
#include "base/socket.h"

namespace {

using base::deviceLog;
using base::kLogDetail;

// Devices with ids of this length are UIDL devices. The library uidl finds them, not this class.
constexpr size_t kUidlIdLength = 20;

bool CanBeFound(const std::string& id, const char* getter) {
  if (id.empty()) return false;
  if (id.size() != kUidlIdLength) return true;
  deviceLog(kLogDetail, "RAI %s no task for id:%s", getter, id.c_str());
  return false;
}

RetrieveAddrInfo::Address LogResult(const char* getter, const std::string& id,
                                    const RetrieveAddrInfo::Address& address, const char* failure,
                                    const RetrieveAddrInfo::Stop& stop) {
  if (address) {
    deviceLog(kLogDetail, "RAI task: [%s]%s: <%s:%hu>", id.c_str(), getter,
              base::FormatIpAddress(*address).c_str(), ntohs(address->sin_port));
  } else {
    deviceLog(kLogDetail, "RAI task: [%s]%s: %s", id.c_str(), getter,
              stop ? "force breaked" : failure);
  }
  return address;
}

RetrieveAddrInfo::Address ResolveGateway(const std::string& host,
                                         const RetrieveAddrInfo::Stop& stop) {
  const auto address = base::ResolveIpv4(host, 0, &stop);
  deviceLog(kLogDetail, "RAI Resolve gw:%s",
            address ? base::FormatIpAddress(*address).c_str() : " failed");
  return address;
}

std::optional<std::string> ResolveRelayProxy(const std::string& host,
                                             const RetrieveAddrInfo::Stop& stop) {
  const auto address = base::ResolveToAddressText(host, &stop);
  deviceLog(kLogDetail, "RAI Resolve tcpt_proxy:%s", address ? address->c_str() : " failed");
  return address;
}

// Tests which type of router this machine has. Returns nullopt if the test fails.
std::optional<int> FindNatType(const std::string& server, const std::atomic<bool>&) {
  const int type = base::GetNatType(server);
  deviceLog(kLogDetail, "RAI Detected NatType:%s", base::GetNatTypeStr(type));
  return type == base::kNatUnknown ? std::nullopt : std::optional(type);
}

}  // namespace

RetrieveAddrInfo::RetrieveAddrInfo()
    : hostAddresses_({.maxAge = kMaxServerAge, .returnsStaleAnswers = true}, ResolveGateway),
      relayProxies_({.maxAge = kMaxServerAge, .returnsStaleAnswers = true}, ResolveRelayProxy),
      natTypes_({.maxAge = kMaxServerAge, .cachesFailures = true, .returnsStaleAnswers = true},
                FindNatType) {}

RetrieveAddrInfo& RetrieveAddrInfo::singleton() {
  return base::NeverDestroyedSingleton<RetrieveAddrInfo>();
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetYoraAddr(const std::string& id, const Stop& stop) {
  if (!CanBeFound(id, "GetYoraAddr")) return std::nullopt;
  return LogResult("GetYoraAddr", id, cloudServers_.Get(id, stop), "maybe networking is bad!!",
                   stop);
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetLocalTcpAddr(const std::string& id,
                                                            const Stop& stop) {
  if (!CanBeFound(id, "GetLocalTcpAddr")) return std::nullopt;
  // Start to search for the bubble address in the background. If there is no SOUP address, the
  // caller will call GetBubbleAddr next, which then needs less time.
  bubbleAddresses_.GetCachedOrStartLookup(id);
  return LogResult("GetP2PLoalTcpAddr", id, soupAddresses_.Get(id, stop).tcp, "Not in Lan", stop);
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetLocalRuxAddr(const std::string& id,
                                                            const Stop& stop) {
  if (!CanBeFound(id, "GetLocalRuxAddr")) return std::nullopt;
  return LogResult("GetLocalRuxAddr", id, soupAddresses_.Get(id, stop).rux, "Not in Lan", stop);
}

RetrieveAddrInfo::Address RetrieveAddrInfo::GetBubbleAddr(const std::string& id, const Stop& stop,
                                                          const Stop& isOffline) {
  constexpr char kGetter[] = "GetBubbleAddr";
  if (!CanBeFound(id, kGetter)) return std::nullopt;
  bubbleAddresses_.GetCachedOrStartLookup(id);
  if (soupAddresses_.Get(id, stop)) {
    return LogResult(kGetter, id, std::nullopt, "ignore, cauze P2PDiscovered", stop);
  }
  Address address = bubbleAddresses_.Get(id, stop);
  if (!address) address = publicBubbleAddresses_.Get(id, stop, isOffline);
  return LogResult(kGetter, id, address, "Not in Lan/Not support Upnp", stop);
}

RetrieveAddrInfo::Address RetrieveAddrInfo::FindPublicDeviceAddress(const std::string& id,
                                                                    const Stop& stop) {
  const Address server = cloudServers_.Get(id, stop);
  return server ? discovery::FindPublicDeviceAddress(id, *server, stop) : std::nullopt;
}

std::optional<std::string> RetrieveAddrInfo::GetTcptProxy(const std::string&, const Stop& stop) {
  const std::string& host = base::settings().relayProxyHost;
  return host.empty() ? std::nullopt : relayProxies_.Get(host, stop);
}

// The type of the device's router is always kNatUnknown, because devices don't report it.
void RetrieveAddrInfo::GetNatType(const std::string&, int* local, int* peer) {
  const std::string& server = base::settings().stunServer;
  *local = server.empty() ? base::kNatUnknown
                          : natTypes_.GetCachedOrStartLookup(server).value_or(base::kNatUnknown);
  *peer = base::kNatUnknown;
}

void RetrieveAddrInfo::ClearCaches() {
  hostAddresses_.Clear();
  relayProxies_.Clear();
  natTypes_.Clear();
  cloudServers_.Clear();
  soupAddresses_.Clear();
  bubbleAddresses_.Clear();
  publicBubbleAddresses_.Clear();
}
