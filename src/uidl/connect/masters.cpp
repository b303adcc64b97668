#include "uidl/connect/masters.h"

#include <netdb.h>

#include <algorithm>
#include <iterator>

#include "base/thread.h"
#include "uidl.h"

namespace uidl {
namespace {

void AddIfNew(const sockaddr_in& address, std::vector<sockaddr_in>& addresses) {
  constexpr size_t kMaxMasters = 12;
  const auto isIt = [&](const sockaddr_in& other) { return IsSameAddress(address, other); };
  if (addresses.size() < kMaxMasters && std::ranges::none_of(addresses, isIt)) {
    addresses.push_back(address);
  }
}

struct ResolvedName {
  std::vector<sockaddr_in> addresses;
  bool usesNat64 = false;  // IPv4 hosts can be reached only through NAT64
};

// Returns the IPv4 addresses of a host. In a network that has only IPv6, the resolver returns IPv6
// addresses that contain the IPv4 addresses (NAT64).
ResolvedName ResolveName(const std::string& host, uint16_t port) {
  addrinfo hints{};
  hints.ai_flags = AI_ADDRCONFIG;
  hints.ai_socktype = SOCK_DGRAM;
  addrinfo* list = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &hints, &list) != 0) return {};
  ResolvedName found;
  for (const addrinfo* one = list; one; one = one->ai_next) {
    sockaddr_in address{AF_INET, htons(port), {}, {}};
    if (one->ai_family == AF_INET) {
      address.sin_addr = reinterpret_cast<const sockaddr_in*>(one->ai_addr)->sin_addr;
    } else {
      const auto& six = reinterpret_cast<const sockaddr_in6*>(one->ai_addr)->sin6_addr;
      const auto mapped = ReadMappedIpv4(six);
      if (!mapped) continue;
      if (found.addresses.empty()) found.usesNat64 = mapped->isNat64;
      address.sin_addr = mapped->address;
    }
    AddIfNew(address, found.addresses);
  }
  freeaddrinfo(list);
  return found;
}

}  // namespace

void MasterAddresses::AddResolvedAddresses(size_t hostNameIndex,
                                           std::vector<sockaddr_in> addresses) {
  const std::lock_guard lock(mutex_);
  --pendingCount_;
  if (!addresses.empty() && firstResolvedAt_ == Clock::time_point())
    firstResolvedAt_ = Clock::now();
  resolved_[hostNameIndex] = std::move(addresses);
}

bool MasterAddresses::areAddressesReady() const {
  constexpr milliseconds kGracePeriod{500};
  const std::lock_guard lock(mutex_);
  return pendingCount_ == 0 || (firstResolvedAt_ != Clock::time_point() &&
                                Clock::now() - firstResolvedAt_ >= kGracePeriod);
}

std::vector<sockaddr_in> MasterAddresses::addresses() const {
  std::vector<sockaddr_in> all;
  const std::lock_guard lock(mutex_);
  for (const auto& addresses : resolved_) {
    for (const sockaddr_in& address : addresses) AddIfNew(address, all);
  }
  return all.empty() && pendingCount_ == 0 ? fallback_ : all;
}

// Resolves each name in a detached thread, because the resolver can't be interrupted. The threads
// don't keep the endpoint alive. Only the usual master servers have fallback addresses, not the
// additional ones.
std::shared_ptr<const MasterAddresses> ResolveMasterServers(
    const std::shared_ptr<Endpoint>& endpoint) {
  const uint16_t port = endpoint->options().masterPort;
  std::vector<std::string> hosts = endpoint->options().masters;
  std::erase(hosts, "");
  const size_t usualCount = hosts.size();
  std::ranges::copy(endpoint->additionalMasterServers(), std::back_inserter(hosts));
  std::erase(hosts, "");
  std::vector<sockaddr_in> fallback;
  for (const std::string& address : endpoint->options().fallbackMasters) {
    if (const auto master = base::ParseIpv4(address, port)) fallback.push_back(*master);
  }
  const auto masters = std::make_shared<MasterAddresses>(hosts.size(), fallback);
  for (size_t i = 0; i < hosts.size(); ++i) {
    base::RunInBackground(
        [masters, i, host = hosts[i], port, endpoint = std::weak_ptr(endpoint),
         fallbackAddresses = i < usualCount ? fallback : std::vector<sockaddr_in>()] {
          ResolvedName found = ResolveName(host, port);
          if (found.addresses.empty()) found.addresses = fallbackAddresses;
          const std::shared_ptr<Endpoint> running = endpoint.lock();
          if (running && found.usesNat64) running->SetNat64Enabled(true);
          masters->AddResolvedAddresses(i, std::move(found.addresses));
        });
  }
  return masters;
}

// Fields of the message, by byte offset:
//   16  uid of the device
//   52  u8: always 6
//   53  u8: 1 if the device itself sends the query
Message MakeDeviceQuery(const std::string& uid, bool isSentByDevice) {
  Message query(MSG_QUERY_DEVICE5, kToMaster, 54);
  query.SetText(16, uid);
  query.SetByte(52, 6);
  query.SetByte(53, isSentByDevice);
  return query;
}

namespace {

void AddServers(const Message& answer, size_t offset, size_t end,
                std::vector<sockaddr_in>& servers) {
  constexpr size_t kMaxServers = 32;
  for (end = std::min(end, answer.size()); offset + kAddressSize <= end; offset += kAddressSize) {
    const sockaddr_in address = answer.Address(offset);
    const auto isIt = [&](const sockaddr_in& other) { return IsSameAddress(address, other); };
    if (address.sin_port == 0 || std::ranges::any_of(servers, isIt)) continue;
    if (servers.size() < kMaxServers) servers.push_back(address);
  }
}

DeviceIds ReadDeviceIds(const Message& answer, size_t offset) {
  return {.vendor = answer.Number16(offset),
          .product = answer.Number16(offset + 2),
          .group = answer.Number16(offset + 4)};
}

// Reads the newest form of the answer, MSG_QUERY_DEVICE5_R. Fields, by byte offset:
//   52  public address of this machine
//   70  u16 number of items
//   72  the items; each has a u8 type, an unused u8, the u16 size of its data, and the data
MasterAnswer ReadAnswerItems(const Message& message) {
  enum ItemType : uint8_t { kDeviceIds = 1, kServers = 2 };
  MasterAnswer answer{.publicAddress = message.Address(52)};
  size_t offset = 72;
  for (int items = message.Number16(70); items > 0 && offset + 4 <= message.size(); --items) {
    const size_t data = offset + 4;
    const size_t end = data + message.Number16(offset + 2);
    if (message.Byte(offset) == kDeviceIds) answer.ids = ReadDeviceIds(message, data);
    if (message.Byte(offset) == kServers) AddServers(message, data, end, answer.servers);
    offset = end;
  }
  return answer;
}

}  // namespace

// Reads an answer of any version. The oldest version, MSG_QUERY_DEVICE2_R, doesn't contain the
// device's abilities, so they are derived from the flags at offset 11.
MasterAnswer ReadMasterAnswer(const Message& message) {
  constexpr uint8_t kAdvance = 4;
  constexpr uint8_t kLite = 8;
  if (message.command() == MSG_QUERY_DEVICE5_R) return ReadAnswerItems(message);
  const bool isOldest = message.command() == MSG_QUERY_DEVICE2_R;
  const size_t idsOffset = isOldest ? 84 : 36;
  const size_t serversOffset = isOldest ? 108 : 76;
  MasterAnswer answer{.publicAddress = message.Address(isOldest ? 92 : 44),
                      .ids = ReadDeviceIds(message, idsOffset),
                      .isLite = (message.Byte(11) & kLite) != 0,
                      .lacksAdvanceMode = !(message.Byte(11) & kAdvance)};
  auto& abilities = answer.ids->abilities;
  if (!isOldest) {
    for (size_t i = 0; i < abilities.size(); ++i) abilities[i] = message.Byte(60 + i);
  } else if (*answer.isLite) {
    abilities = {1, 1, 1, 1, 0, 0, 0};
  } else if (answer.lacksAdvanceMode) {
    abilities[2] = 0;
  }
  const size_t count = message.Number16(idsOffset + 6);
  AddServers(message, serversOffset, serversOffset + count * kAddressSize, answer.servers);
  return answer;
}

ServerListResult StoreListedServers(Endpoint& endpoint, const std::string& uid,
                                    const Message& masterAnswer, bool requiresAdvanceMode) {
  if (masterAnswer.command() == MSG_DEVICE_DENIED) return {.error = UIDL_ER_DEVICE_DENIED};
  const MasterAnswer answer = ReadMasterAnswer(masterAnswer);
  if (requiresAdvanceMode && answer.lacksAdvanceMode) {
    return {.error = UIDL_ER_DEVICE_DENIED, .publicAddress = answer.publicAddress};
  }
  if (answer.isLite) endpoint.SetLiteMode(*answer.isLite);
  if (answer.servers.empty())
    return {.error = UIDL_ER_NO_SERVER_LIST, .publicAddress = answer.publicAddress};
  endpoint.knownDevices().AddDevice(uid, answer.ids, answer.servers);
  return {.addresses = answer.servers, .publicAddress = answer.publicAddress};
}

uint16_t RandomProcessId() {
  static const uint16_t id = base::RandomNumber() % 0xFFFE + 1;
  return id;
}

// The message has a serial number (u32) at offset 16 and the id of this process (u16) at offset 20.
Message MakePublicAddressQuery() {
  static std::atomic<uint32_t> serial = 0;
  Message hello(MSG_HELLO, kHello, 24);
  hello.SetNumber32(16, serial++);
  hello.SetNumber16(20, RandomProcessId());
  return hello;
}

sockaddr_in GetRouterTestAddress(const sockaddr_in& server, uint16_t basePort, uint32_t attempt) {
  constexpr uint32_t kUsualPort = 10001;
  constexpr uint32_t kPorts = 300;
  const uint32_t base = basePort == 0 ? kUsualPort : basePort;
  const uint32_t choice = base::WallClockMs() % 60 * 5 + attempt % 5;
  sockaddr_in address = server;
  address.sin_port = htons(base + 1 + choice % kPorts);
  return address;
}

// Fields of the message, by byte offset:
//    16  uid of the device
//    36  i32 error code
//    40  name of the error, up to 128 bytes
//   168  additional data
Message MakeErrorReport(Direction direction, const std::string& uid, int code,
                        std::string_view errorName, std::string_view data) {
  constexpr size_t kMaxNameSize = 128;
  constexpr size_t kMaxDataSize = 1248;
  data = data.substr(0, kMaxDataSize);
  Message report(MSG_CONNECT_ERROR_CODE, direction, 168 + data.size());
  report.SetText(16, uid);
  report.SetNumber32(36, code);
  report.SetText(40, errorName.substr(0, kMaxNameSize));
  report.SetText(168, data);
  return report;
}

}  // namespace uidl
