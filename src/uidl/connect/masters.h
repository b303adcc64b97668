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
class Masters {
 public:
  // The default addresses are used if no host name can be resolved.
  Masters(size_t names, std::vector<sockaddr_in> defaults)
      : defaults_(std::move(defaults)), found_(names), left_(names) {}

  void Add(size_t name, std::vector<sockaddr_in> addresses);
  // Returns whether all names are resolved, or the first one was resolved more than half a second
  // ago.
  bool areKnown() const;
  // Returns the addresses that are known so far, in the order of the host names.
  std::vector<sockaddr_in> addresses() const;

 private:
  const std::vector<sockaddr_in> defaults_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::vector<sockaddr_in>> found_;  // the addresses of each host name
  size_t left_;                                  // number of names that aren't resolved yet
  Clock::time_point firstFound_;
};
// Starts to resolve the masters' host names in the background.
std::shared_ptr<const Masters> FindMasters(const std::shared_ptr<Kit>& kit);

// Makes a message that asks a master for a device's servers.
Message MakeDeviceQuery(const std::string& uid, bool isDevice = false);
// A master's answer to this query.
struct MasterAnswer {
  std::vector<sockaddr_in> servers;  // the servers that the device is registered with
  sockaddr_in seen{};                // the address of this machine as the master sees it
  std::optional<DeviceIds> ids;
  std::optional<bool> isLite;  // whether this application runs in lite mode
  bool lacksAdvance = false;   // the master doesn't offer the advance mode
};
MasterAnswer ReadMasterAnswer(const Message& answer);
inline bool IsMasterAnswer(const Message& message) {
  return message.command() == MSG_QUERY_DEVICE5_R || message.command() == MSG_QUERY_DEVICE4_R ||
         message.command() == MSG_QUERY_DEVICE2_R;
}

// The servers that a master has named, or the reason why it has named none.
struct NamedServers {
  std::vector<sockaddr_in> addresses;
  int failure = 0;     // the error if there are no addresses; other masters may still name some
  sockaddr_in seen{};  // the address of this machine as the master sees it
};
// Reads a master's answer, or its message that it denies the device. Stores what the master says
// about the device and about this application in the endpoint.
NamedServers HearMaster(Kit& kit, const std::string& uid, const Message& message,
                        bool needsAdvance);

// Returns a random number, by which servers distinguish this process from others behind the same
// router.
uint16_t ProcessId();

// Makes a message that a server answers with the public address of this machine.
Message MakeHello();

// Returns the server's address with one of its additional ports. A message to such a port shows the
// server whether this side's router uses a new public port for each destination. The additional
// ports follow basePort, or port 10001 if basePort is 0.
sockaddr_in ExtraPort(const sockaddr_in& server, uint16_t otherPort, uint32_t count);

// Makes a message that reports an error to a server.
Message MakeErrorReport(Route route, const std::string& uid, int code, std::string_view name,
                        std::string_view data);

}  // namespace uidl
