#include "uidl/connect/masters.h"

#include <netdb.h>

#include <algorithm>

#include "base/thread.h"

namespace uidl {
namespace {

void LookUp(const std::string& host, uint16_t port, std::vector<sockaddr_in>& addresses) {
  constexpr size_t kMostMasters = 12;
  addrinfo hints{};
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_DGRAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found) != 0) return;
  for (const addrinfo* one = found; one; one = one->ai_next) {
    if (addresses.size() == kMostMasters) break;
    addresses.push_back(*reinterpret_cast<const sockaddr_in*>(one->ai_addr));
  }
  freeaddrinfo(found);
}

}  // namespace

// In the background, since a resolver can't be stopped.
std::shared_ptr<const Masters> FindMasters(const Kit::Options& options) {
  const auto masters = std::make_shared<Masters>();
  base::RunInBackground([masters, hosts = options.masters, port = options.masterPort] {
    for (const std::string& host : hosts) LookUp(host, port, masters->addresses);
    masters->areKnown = true;
  });
  return masters;
}

// 16 uid, 52 u8 6
Message MakeDeviceQuery(const std::string& uid) {
  Message query(MSG_QUERY_DEVICE5, kToMaster, 54);
  query.Set(16, uid);
  query.SetByte(52, 6);
  return query;
}

// 70 u16 count; then so many items: u8 type, u8, u16 size, data
std::vector<sockaddr_in> ReadServerList(const Message& answer) {
  constexpr uint8_t kServers = 2;
  constexpr size_t kMostServers = 32;
  std::vector<sockaddr_in> servers;
  size_t at = 72;
  for (int items = answer.Number16(70); items > 0 && at + 4 <= answer.size(); --items) {
    const size_t end = std::min<size_t>(at + 4 + answer.Number16(at + 2), answer.size());
    const bool areServers = answer.Byte(at) == kServers;
    for (at += 4; areServers && at + kAddressSize <= end; at += kAddressSize) {
      const sockaddr_in address = answer.Address(at);
      const auto isIt = [&](const sockaddr_in& other) { return IsSame(address, other); };
      if (address.sin_port == 0 || std::ranges::any_of(servers, isIt)) continue;
      if (servers.size() < kMostServers) servers.push_back(address);
    }
    at = end;
  }
  return servers;
}

// 16 uid
Message MakeQuestion(Command command, const std::string& uid) {
  Message question(command, kToServer, 36);
  question.Set(16, uid);
  return question;
}

// 56 u32 the device's version
bool IsOldDevice(const Message& answer) {
  constexpr uint8_t kNewServer = 10;
  constexpr uint32_t kNewDevice = 0x010E0000;
  return answer.Byte(2) < kNewServer || answer.Number(56) < kNewDevice;
}

// 16 uid, 36 random id, 44 u32 60000
Message MakeRelayRequest(const std::string& uid, const RandomId& id) {
  Message request(MSG_RLY_REQUEST, kToServer, 48);
  request.Set(16, uid);
  request.Set(36, id);
  request.Set(44, 60000);
  return request;
}

// 16 uid, 36 random id, 44 u32 chosen, 48 u32 version, 52 u32 20, 56 u32 this side's router
Message MakeRelayStart(const std::string& uid, const RandomId& id, uint32_t router, bool isChosen) {
  Message start(MSG_RLY_SESSION_INFO_REQUEST, kToServer, 60);
  start.Set(16, uid);
  start.Set(36, id);
  start.Set(44, isChosen);
  start.Set(48, kKitVersion);
  start.Set(52, 20);
  start.Set(56, router);
  return start;
}

}  // namespace uidl
