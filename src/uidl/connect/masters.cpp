#include "uidl/connect/masters.h"

#include <netdb.h>

#include <algorithm>
#include <iterator>

#include "base/thread.h"
#include "uidl.h"

namespace uidl {
namespace {

void AddNew(const sockaddr_in& address, std::vector<sockaddr_in>& addresses) {
  constexpr size_t kMostMasters = 12;
  const auto isIt = [&](const sockaddr_in& other) { return IsSame(address, other); };
  if (addresses.size() < kMostMasters && std::ranges::none_of(addresses, isIt)) {
    addresses.push_back(address);
  }
}

struct Found {
  std::vector<sockaddr_in> addresses;
  bool haveOnlyPrefix = false;  // IPv4 hosts can be reached only through NAT64
};

// Returns the IPv4 addresses of a host. In a network that has only IPv6, the resolver returns IPv6
// addresses that contain the IPv4 addresses (NAT64).
Found LookUp(const std::string& host, uint16_t port) {
  addrinfo hints{};
  hints.ai_flags = AI_ADDRCONFIG;
  hints.ai_socktype = SOCK_DGRAM;
  addrinfo* list = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &hints, &list) != 0) return {};
  Found found;
  for (const addrinfo* one = list; one; one = one->ai_next) {
    sockaddr_in address{AF_INET, htons(port), {}, {}};
    if (one->ai_family == AF_INET) {
      address.sin_addr = reinterpret_cast<const sockaddr_in*>(one->ai_addr)->sin_addr;
    } else {
      const auto& six = reinterpret_cast<const sockaddr_in6*>(one->ai_addr)->sin6_addr;
      const auto mapped = ReadMapped(six);
      if (!mapped) continue;
      if (found.addresses.empty()) found.haveOnlyPrefix = mapped->hasPrefix;
      address.sin_addr = mapped->address;
    }
    AddNew(address, found.addresses);
  }
  freeaddrinfo(list);
  return found;
}

}  // namespace

void Masters::Add(size_t name, std::vector<sockaddr_in> addresses) {
  const std::lock_guard lock(mutex_);
  --left_;
  if (!addresses.empty() && firstFound_ == Clock::time_point()) firstFound_ = Clock::now();
  found_[name] = std::move(addresses);
}

bool Masters::areKnown() const {
  constexpr milliseconds kMoment{500};
  const std::lock_guard lock(mutex_);
  return left_ == 0 ||
         (firstFound_ != Clock::time_point() && Clock::now() - firstFound_ >= kMoment);
}

std::vector<sockaddr_in> Masters::addresses() const {
  std::vector<sockaddr_in> all;
  const std::lock_guard lock(mutex_);
  for (const auto& addresses : found_) {
    for (const sockaddr_in& address : addresses) AddNew(address, all);
  }
  return all.empty() && left_ == 0 ? defaults_ : all;
}

// The names are resolved in detached threads, because the resolver can't be interrupted. The
// threads may outlive the endpoint, and therefore have only a weak reference. If the name of a
// usual master can't be resolved, the default addresses take its place, but not for a custom
// master.
std::shared_ptr<const Masters> FindMasters(const std::shared_ptr<Kit>& kit) {
  const uint16_t port = kit->options().masterPort;
  std::vector<std::string> hosts = kit->options().masters;
  std::erase(hosts, "");
  const size_t usual = hosts.size();
  std::ranges::copy(kit->customMasters(), std::back_inserter(hosts));
  std::erase(hosts, "");
  std::vector<sockaddr_in> defaults;
  for (const std::string& address : kit->options().defaultMasters) {
    if (const auto master = base::ParseIpv4(address, port)) defaults.push_back(*master);
  }
  const auto masters = std::make_shared<Masters>(hosts.size(), defaults);
  for (size_t i = 0; i < hosts.size(); ++i) {
    base::RunInBackground([masters, i, host = hosts[i], port, kit = std::weak_ptr(kit),
                           instead = i < usual ? defaults : std::vector<sockaddr_in>()] {
      Found found = LookUp(host, port);
      if (found.addresses.empty()) found.addresses = instead;
      const std::shared_ptr<Kit> running = kit.lock();
      if (running && found.haveOnlyPrefix) running->UsePrefix(true);
      masters->Add(i, std::move(found.addresses));
    });
  }
  return masters;
}

// Fields of the message, by byte offset:
//   16  uid of the device
//   52  u8 6
//   53  u8: 1 if the device itself sends the query
Message MakeDeviceQuery(const std::string& uid, bool isDevice) {
  Message query(MSG_QUERY_DEVICE5, kToMaster, 54);
  query.Set(16, uid);
  query.SetByte(52, 6);
  query.SetByte(53, isDevice);
  return query;
}

namespace {

void AddServers(const Message& answer, size_t at, size_t end, std::vector<sockaddr_in>& servers) {
  constexpr size_t kMostServers = 32;
  for (end = std::min(end, answer.size()); at + kAddressSize <= end; at += kAddressSize) {
    const sockaddr_in address = answer.Address(at);
    const auto isIt = [&](const sockaddr_in& other) { return IsSame(address, other); };
    if (address.sin_port == 0 || std::ranges::any_of(servers, isIt)) continue;
    if (servers.size() < kMostServers) servers.push_back(address);
  }
}

DeviceIds ReadIds(const Message& answer, size_t at) {
  return {.vendor = answer.Number16(at),
          .product = answer.Number16(at + 2),
          .group = answer.Number16(at + 4)};
}

// Reads the newest form of the answer, MSG_QUERY_DEVICE5_R. Fields, by byte offset:
//   52  public address of this machine
//   70  u16 number of items
//   72  the items; each has a u8 type, an unused u8, the u16 size of its data, and the data
MasterAnswer ReadItems(const Message& message) {
  enum ItemType : uint8_t { kDeviceIds = 1, kServers = 2 };
  MasterAnswer answer{.seen = message.Address(52)};
  size_t at = 72;
  for (int items = message.Number16(70); items > 0 && at + 4 <= message.size(); --items) {
    const size_t data = at + 4;
    const size_t end = data + message.Number16(at + 2);
    if (message.Byte(at) == kDeviceIds) answer.ids = ReadIds(message, data);
    if (message.Byte(at) == kServers) AddServers(message, data, end, answer.servers);
    at = end;
  }
  return answer;
}

}  // namespace

// Older forms of the answer have no items. They have flags for the master's functions, the device's
// ids, the number of servers, and the servers' addresses. The device's abilities are in seven bytes
// at offset 60, or follow from the flags in the oldest form.
MasterAnswer ReadMasterAnswer(const Message& message) {
  constexpr uint8_t kAdvance = 4;
  constexpr uint8_t kLite = 8;
  if (message.command() == MSG_QUERY_DEVICE5_R) return ReadItems(message);
  const bool isOldest = message.command() == MSG_QUERY_DEVICE2_R;
  const size_t idsAt = isOldest ? 84 : 36;
  const size_t serversAt = isOldest ? 108 : 76;
  MasterAnswer answer{.seen = message.Address(isOldest ? 92 : 44),
                      .ids = ReadIds(message, idsAt),
                      .isLite = (message.Byte(11) & kLite) != 0,
                      .lacksAdvance = !(message.Byte(11) & kAdvance)};
  auto& abilities = answer.ids->abilities;
  if (!isOldest) {
    for (size_t i = 0; i < abilities.size(); ++i) abilities[i] = message.Byte(60 + i);
  } else if (*answer.isLite) {
    abilities = {1, 1, 1, 1, 0, 0, 0};
  } else if (answer.lacksAdvance) {
    abilities[2] = 0;
  }
  const size_t count = message.Number16(idsAt + 6);
  AddServers(message, serversAt, serversAt + count * kAddressSize, answer.servers);
  return answer;
}

NamedServers HearMaster(Kit& kit, const std::string& uid, const Message& message,
                        bool needsAdvance) {
  if (message.command() == MSG_DEVICE_DENIED) return {.failure = UIDL_ER_DEVICE_DENIED};
  const MasterAnswer answer = ReadMasterAnswer(message);
  if (needsAdvance && answer.lacksAdvance) {
    return {.failure = UIDL_ER_DEVICE_DENIED, .seen = answer.seen};
  }
  if (answer.isLite) kit.SetLite(*answer.isLite);
  if (answer.servers.empty()) return {.failure = UIDL_ER_NO_SERVER_LIST, .seen = answer.seen};
  kit.knownDevices().Add(uid, answer.ids, answer.servers);
  return {.addresses = answer.servers, .seen = answer.seen};
}

uint16_t ProcessId() {
  static const uint16_t id = base::RandomNumber() % 0xFFFE + 1;
  return id;
}

// The message has a serial number (u32) at offset 16 and the id of this process (u16) at offset 20.
Message MakeHello() {
  static std::atomic<uint32_t> serial = 0;
  Message hello(MSG_HELLO, kHello, 24);
  hello.Set(16, serial++);
  hello.Set16(20, ProcessId());
  return hello;
}

sockaddr_in ExtraPort(const sockaddr_in& server, uint16_t otherPort, uint32_t count) {
  constexpr uint32_t kUsualPort = 10001;
  constexpr uint32_t kPorts = 300;
  const uint32_t base = otherPort == 0 ? kUsualPort : otherPort;
  const uint32_t choice = base::WallClockMs() % 60 * 5 + count % 5;
  sockaddr_in address = server;
  address.sin_port = htons(base + 1 + choice % kPorts);
  return address;
}

// Fields of the message, by byte offset:
//    16  uid of the device
//    36  i32 error code
//    40  name of the error, up to 128 bytes
//   168  additional data
Message MakeErrorReport(Route route, const std::string& uid, int code, std::string_view name,
                        std::string_view data) {
  constexpr size_t kLongestName = 128;
  constexpr size_t kMostData = 1248;
  data = data.substr(0, kMostData);
  Message report(MSG_CONNECT_ERROR_CODE, route, 168 + data.size());
  report.Set(16, uid);
  report.Set(36, code);
  report.Set(40, name.substr(0, kLongestName));
  report.Set(168, data);
  return report;
}

}  // namespace uidl
