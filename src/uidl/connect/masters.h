// The masters, who know which servers know a device, and what both sides say to those servers.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "uidl/link/link.h"

namespace uidl {

// Where they are. Their names are looked up side by side, since one may take long.
class Masters {
 public:
  // The defaults are for when no name is found.
  Masters(size_t names, std::vector<sockaddr_in> defaults)
      : defaults_(std::move(defaults)), found_(names), left_(names) {}

  void Add(size_t name, std::vector<sockaddr_in> addresses);
  // Once all names are looked up, or a moment after the first was found.
  bool areKnown() const;
  // By now, in the order of their names.
  std::vector<sockaddr_in> addresses() const;

 private:
  const std::vector<sockaddr_in> defaults_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::vector<sockaddr_in>> found_;  // for each name
  size_t left_;                                  // names that are looked up still
  Clock::time_point firstFound_;
};
// Looks them up, without making the caller wait.
std::shared_ptr<const Masters> FindMasters(const std::shared_ptr<Kit>& kit);

Message MakeDeviceQuery(const std::string& uid, bool isDevice = false);
// What a master answers. Older ones do it in other forms.
struct MasterAnswer {
  std::vector<sockaddr_in> servers;  // that know the device
  sockaddr_in seen{};                // this side, from there
  std::optional<DeviceIds> ids;
  std::optional<bool> isLite;
  bool lacksAdvance = false;
};
MasterAnswer ReadMasterAnswer(const Message& answer);
inline bool IsMasterAnswer(const Message& message) {
  return message.command() == MSG_QUERY_DEVICE5_R || message.command() == MSG_QUERY_DEVICE4_R ||
         message.command() == MSG_QUERY_DEVICE2_R;
}

// What that means for whoever has asked, or that the master denies the device.
struct NamedServers {
  std::vector<sockaddr_in> addresses;
  int failure = 0;     // why there are none; others may name some
  sockaddr_in seen{};  // this side, from there
};
// Keeps what the master tells of the device and of this application.
NamedServers HearMaster(Kit& kit, const std::string& uid, const Message& message,
                        bool needsAdvance);

// Tells the servers this process from others behind the same router.
uint16_t ProcessId();

// Has a server say how this side looks from there.
Message MakeHello();

// Servers listen on many ports. What they see of this side on another one tells how its router
// chooses ports. otherPort: of a server that is known, 0 for none.
sockaddr_in ExtraPort(const sockaddr_in& server, uint16_t otherPort, uint32_t count);

// Tells a server of a failure.
Message MakeErrorReport(Route route, const std::string& uid, int code, std::string_view name,
                        std::string_view data);

}  // namespace uidl
