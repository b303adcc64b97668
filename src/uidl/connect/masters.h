// The master servers, which know the servers that each device is registered with. This file also
// has the messages that clients and devices alike send to these servers.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "uidl/link/link.h"

namespace uidl {

// The addresses of the masters. Their host names are resolved at the same time, since each can take
// long. All functions are thread-safe.
class MasterAddresses {
 public:
  // The default addresses are used if no host name can be resolved.
  MasterAddresses(size_t nameCount, std::vector<sockaddr_in> fallback)
      : fallback_(std::move(fallback)), resolved_(nameCount), pendingCount_(nameCount) {}

  void AddResolvedAddresses(size_t nameIndex, std::vector<sockaddr_in> addresses);
  // Returns whether all names are resolved, or the first one was resolved more than half a second
  // ago.
  bool areResolved() const;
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
// Starts to resolve the masters' host names in the background.
std::shared_ptr<const MasterAddresses> ResolveMasters(const std::shared_ptr<Endpoint>& endpoint);

// Makes a message that asks a master for a device's servers.
Message MakeDeviceQuery(const std::string& uid, bool isDevice = false);
// A master's answer to this query.
struct MasterAnswer {
  std::vector<sockaddr_in> servers;  // the servers that the device is registered with
  sockaddr_in publicAddress{};       // the address of this machine as the master sees it
  std::optional<DeviceIds> ids;
  std::optional<bool> isLite;     // whether this application runs in lite mode
  bool lacksAdvanceMode = false;  // the master doesn't offer the advance mode
};
MasterAnswer ReadMasterAnswer(const Message& answer);
inline bool IsMasterAnswer(const Message& message) {
  return message.command() == MSG_QUERY_DEVICE5_R || message.command() == MSG_QUERY_DEVICE4_R ||
         message.command() == MSG_QUERY_DEVICE2_R;
}

// The servers that a master has named, or the reason why it has named none.
struct ServerListResult {
  std::vector<sockaddr_in> addresses;
  int error = 0;  // the error if there are no addresses; other masters may still name some
  sockaddr_in publicAddress{};  // the address of this machine as the master sees it
};
// Reads a master's answer, or its message that it denies the device. Stores what the master says
// about the device and about this application in the endpoint.
ServerListResult HandleMasterAnswer(Endpoint& endpoint, const std::string& uid,
                                    const Message& message, bool requiresAdvanceMode);

// Returns a random number, by which servers distinguish this process from others behind the same
// router.
uint16_t RandomProcessId();

// Makes a message that a server answers with the public address of this machine.
Message MakeHelloMessage();

// Returns the server's address with one of its additional ports. A message to such a port shows the
// server whether this side's router uses a new public port for each destination. The additional
// ports follow basePort, or port 10001 if basePort is 0.
sockaddr_in PickExtraPort(const sockaddr_in& server, uint16_t basePort, uint32_t attempt);

// Makes a message that reports an error to a server.
Message MakeErrorReport(Direction direction, const std::string& uid, int code,
                        std::string_view name, std::string_view data);

}  // namespace uidl
