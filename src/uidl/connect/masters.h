// The master servers. They know which servers each device is registered with. This file also
// contains functions for messages that both clients and devices send to servers.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "uidl/link/link.h"

namespace uidl {

// The addresses of the master servers. All host names are resolved at the same time, because
// resolving a single name can take several seconds. All functions are thread-safe.
class MasterAddresses {
 public:
  // The addresses in "fallback" are used if no host name can be resolved.
  MasterAddresses(size_t nameCount, std::vector<sockaddr_in> fallback)
      : fallback_(std::move(fallback)), resolved_(nameCount), pendingCount_(nameCount) {}

  void AddResolvedAddresses(size_t hostNameIndex, std::vector<sockaddr_in> addresses);
  // Returns whether the addresses can be used: either all host names are resolved, or half a second
  // has passed since the first one was resolved.
  bool areAddressesReady() const;
  // Returns the addresses that are known so far, in the order of the host names.
  std::vector<sockaddr_in> addresses() const;

 private:
  const std::vector<sockaddr_in> fallback_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::vector<sockaddr_in>> resolved_;  // the addresses of each host name
  size_t pendingCount_;                             // number of names that aren't resolved yet
  Clock::time_point firstResolvedAt_;
};
// Starts to resolve the host names of the master servers in the background.
std::shared_ptr<const MasterAddresses> ResolveMasterServers(
    const std::shared_ptr<Endpoint>& endpoint);

// Makes a message that asks a master server for a device's servers.
Message MakeDeviceQuery(const std::string& uid, bool isSentByDevice = false);
// A master server's answer to a device query.
struct MasterAnswer {
  std::vector<sockaddr_in> servers;  // the servers that the device is registered with
  sockaddr_in publicAddress{};       // address of this machine as the master server sees it
  std::optional<DeviceIds> ids;
  // Whether this application must run in lite mode, which offers fewer functions. nullopt if the
  // answer doesn't contain this information.
  std::optional<bool> isLite;
  bool lacksAdvanceMode = false;  // the master server doesn't offer the "advance" service
};
MasterAnswer ReadMasterAnswer(const Message& answer);
inline bool IsMasterAnswer(const Message& message) {
  return message.command() == MSG_QUERY_DEVICE5_R || message.command() == MSG_QUERY_DEVICE4_R ||
         message.command() == MSG_QUERY_DEVICE2_R;
}

// A master server's answer to a device query: the device's servers, or an error.
struct ServerListResult {
  std::vector<sockaddr_in> addresses;
  int error = 0;                // why "addresses" is empty; 0 if it contains servers
  sockaddr_in publicAddress{};  // address of this machine as the master server sees it
};
// Reads a master server's answer to a device query, which can also be MSG_DEVICE_DENIED. Stores the
// device's servers and ids in the endpoint, and whether this application runs in lite mode.
ServerListResult StoreListedServers(Endpoint& endpoint, const std::string& uid,
                                    const Message& masterAnswer, bool requiresAdvanceMode);

// Returns a random number that stays the same as long as this process runs. Servers use it to
// distinguish this process from other processes behind the same router.
uint16_t RandomProcessId();

// Makes a message that a server answers with this machine's public address.
Message MakePublicAddressQuery();

// Returns the server's address with another port, on which the server tests this machine's router.
// A message to this port shows whether the router uses a different public port for each
// destination. The port is one of the 300 ports after basePort. Increase "attempt" each time to get
// another one.
sockaddr_in GetRouterTestAddress(const sockaddr_in& server, uint16_t basePort, uint32_t attempt);

Message MakeErrorReport(Direction direction, const std::string& uid, int code,
                        std::string_view errorName, std::string_view data);

}  // namespace uidl
