// What clients say to masters, who know which servers know a device, and to those servers.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "uidl/kit.h"

namespace uidl {

struct Masters {
  std::atomic<bool> areKnown = false;
  std::vector<sockaddr_in> addresses;  // not before
};
// Looks them up, without making the caller wait.
std::shared_ptr<const Masters> FindMasters(const Kit::Options& options);

Message MakeDeviceQuery(const std::string& uid);
// The device's servers in the answer.
std::vector<sockaddr_in> ReadServerList(const Message& answer);

// Whether the device is on line, or what else is asked by its id alone.
Message MakeQuestion(Command command, const std::string& uid);

// The answer to that: the device knows sessions by 16 bits of their ids, or the server does.
bool IsOldDevice(const Message& answer);

// Asks a server to be the relay, and then to begin.
Message MakeRelayRequest(const std::string& uid, const RandomId& id);
Message MakeRelayStart(const std::string& uid, const RandomId& id, uint32_t router, bool isChosen);
// The answer to the request: 0, or why not.
inline int32_t ReadRelayResult(const Message& answer) {
  return answer.Number(36);
}

}  // namespace uidl
