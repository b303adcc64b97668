// Makes a client's requests to the servers of a device, and evaluates the answers. The messages are
// the same over UDP and over TCP.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "uidl/wire/message.h"

namespace uidl {

// The first protocol version of servers that know random session ids.
constexpr uint8_t kFirstRandomIdProtocol = 10;
// The first protocol version of servers that expect a report when an attempt to connect has ended.
constexpr uint8_t kFirstReportProtocol = 12;

// Returns whether sessions with the device must use the short form of their id. This is necessary
// if the device, or the server that has sent this answer, doesn't know the complete id.
bool RequiresShortSessionId(const Message& answer);

// Returns the error if this answer refuses a presence query or a relay request. Returns 0 if the
// server has accepted the request, or if the request can be repeated.
int ReadRefusalError(const Message& answer);

// The servers of one device, and what they have answered. Not thread-safe: the owner has to lock a
// mutex for each call.
class DeviceServers {
 public:
  using Time = base::Clock::time_point;
  struct Server {
    sockaddr_in address;
    uint8_t protocolVersion = 0;  // protocol version of the server; 0 until it has answered
    enum { kNoAnswer, kDeviceOnline, kDeviceAsleep, kDeviceUnknown } answer = kNoAnswer;
    // The time since the server's last contact with the device, as the server has reported it. -1
    // if unknown.
    int32_t deviceLastSeenMs = -1;
    bool canRelay = false;
    bool isChosenRelay = false;  // the session uses this server as its relay, or tries to
  };

  DeviceServers(std::string uid, const RandomId& sessionId, bool wakesDevice)
      : uid_(std::move(uid)), sessionId_(sessionId), wakesDevice_(wakesDevice) {}

  // Adds a server, and gives it time to answer even if other servers have already answered. Returns
  // false if the server is already in the list, or if the list is full.
  bool AddServer(const sockaddr_in& address, Time now);
  Server* FindServer(const sockaddr_in& address);
  const std::vector<Server>& servers() const { return servers_; }

  // Makes a message that asks whether the device is online. If wakesDevice_ is true, the server
  // also wakes the device.
  Message MakePresenceQuery(const Server& server) const;
  // Makes a message that asks whether the server can be the session's relay.
  Message MakeRelayRequest(const Server& server, bool isOldDevice) const;
  // Makes a message that tells the server whether it is the chosen relay. The chosen relay then
  // starts to forward messages.
  Message MakeRelayStartMessage(const Server& server, bool isOldDevice,
                                uint32_t ownRouterType) const;

  // Handles an answer to a presence query, and stores the state of the device in "server". Returns
  // the error if the server has refused the query, otherwise 0.
  int StorePresenceOrGetError(const Message& answer, Server& server, Time now);
  // Handles an answer to a relay request. The first server that accepts becomes the chosen relay.
  // Returns the error if the server refuses, or 0.
  int ChooseRelayOrGetError(const Message& answer, Server& server);

  bool HasChosenRelay() const;
  // Returns whether other servers may still answer, because the first answer arrived less than two
  // seconds ago.
  bool IsWaitingForAnswers(Time now) const;
  // Returns whether the device sleeps. If the servers disagree, the server that has received data
  // from the device most recently decides.
  bool IsDeviceAsleep(Time now) const;
  // Returns the error if the answers of all servers together show that the device can't be reached,
  // or 0 if it may still be reached.
  int failureCode(Time now) const;

 private:
  // Returns whether all servers have answered that they don't know the device.
  bool IsDeviceUnknown() const;

  const std::string uid_;
  const RandomId sessionId_;
  const bool wakesDevice_;
  std::vector<Server> servers_;
  // When the first server answered, or when a server was added after that. The other servers then
  // have two seconds to answer. 0 before the first answer.
  Time answerTimeoutStart_;
};

}  // namespace uidl
