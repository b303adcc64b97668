// What clients say to masters, who know which servers know a device, and to those servers.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "uidl/link/link.h"

namespace uidl {

struct Masters {
  std::atomic<bool> areKnown = false;
  std::vector<sockaddr_in> addresses;  // not before
};
// Looks them up, without making the caller wait.
std::shared_ptr<const Masters> FindMasters(const Kit::Options& options);

Message MakeDeviceQuery(const std::string& uid);
// The device's servers in the answer, and what it is.
std::vector<sockaddr_in> ReadServerList(const Message& answer);
std::optional<DeviceIds> ReadDeviceIds(const Message& answer);

// Has a server say how this side looks from there.
Message MakeHello();

// Whether the device is on line, or what else is asked by its id alone.
Message MakeQuestion(Command command, const std::string& uid);

// The answer to that: the device knows sessions by 16 bits of their ids, or the server does.
bool IsOldDevice(const Message& answer);

// The same, and the device is woken if it sleeps.
Message MakeWakingQuestion(const std::string& uid);

// Asks a server to be the relay, and then to begin.
Message MakeRelayRequest(const std::string& uid, const RandomId& id);
Message MakeWakingRelayRequest(const std::string& uid, const RandomId& id);
Message MakeRelayStart(const std::string& uid, const RandomId& id, uint32_t router, bool isChosen);
// The answer to the request: 0, or why not.
inline int32_t ReadRelayResult(const Message& answer) {
  return answer.Number(36);
}

// Tells a server of a failure.
Message MakeErrorReport(Route route, const std::string& uid, int code, std::string_view name,
                        std::string_view data);

}  // namespace uidl
