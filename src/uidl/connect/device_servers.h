// The servers that a device may be registered with: the requests that a client sends them, and the
// evaluation of their answers. Clients exchange the same messages with them over UDP and TCP.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "uidl/wire/message.h"

namespace uidl {

constexpr uint8_t kFirstRandomIdProtocol =
    10;  // first protocol version of servers that know random ids
constexpr uint8_t kFirstReportProtocol = 12;  // first protocol version of servers that want reports

// Returns whether a session with this device must use the short form of its id, because the device
// or the server that has sent this answer is old.
bool IsOldDevice(const Message& answer);

// Returns the error with which a server refuses to help, or 0 if it helps or can be asked again.
// Accepts a server's answer to any request.
int ReadRefusal(const Message& answer);

// Not thread-safe: the owner has to lock a mutex for each call.
class DeviceServers {
 public:
  using Time = base::Clock::time_point;
  struct Server {
    sockaddr_in address;
    uint8_t protocolVersion = 0;  // protocol version of the server; 0 until it has answered
    enum { kNoAnswer, kDeviceOnline, kDeviceAsleep, kDeviceUnknown } answer = kNoAnswer;
    int32_t deviceLastSeenMs =
        -1;  // milliseconds since the server last heard from the device; -1: unknown
    bool canRelay = false;
    bool isChosenRelay = false;  // the session is to use this server as its relay
  };

  DeviceServers(std::string uid, const RandomId& sessionId, bool wakesDevice)
      : uid_(std::move(uid)), sessionId_(sessionId), wakesDevice_(wakesDevice) {}

  // Adds a server. Returns false if it is already in the list, or if the list is full. The time in
  // which all servers have to answer starts again.
  bool AddServer(const sockaddr_in& address, Time now);
  Server* FindServer(const sockaddr_in& address);
  const std::vector<Server>& servers() const { return servers_; }

  // Makes a message that asks whether the device is online. The server also wakes the device if the
  // client wants that.
  Message MakePresenceQuery(const Server& server) const;
  // Makes a message that asks whether the server can be the session's relay.
  Message MakeRelayRequest(const Server& server, bool isOldDevice) const;
  // Makes a message that tells the server to start as the session's relay.
  Message MakeRelayStartMessage(const Server& server, bool isOldDevice,
                                uint32_t ownRouterType) const;

  // Handles an answer about the device. Returns the error with which the server refuses to help, or
  // 0.
  int OnDeviceAnswer(const Message& answer, Server& server, Time now);
  // Handles an answer to a relay request, and chooses the first server that accepts. Returns the
  // error with which the server refuses to help, or 0.
  int OnRelayAnswer(const Message& answer, Server& server);

  bool HasChosenRelay() const;
  // Returns whether the first server has answered less than two seconds ago, so that the others may
  // still answer.
  bool IsWaitingForAnswers(Time now) const;
  // Returns whether the device sleeps. If the servers disagree, the server that has heard from the
  // device last decides.
  bool IsDeviceAsleep(Time now) const;
  // Returns the error that follows from all answers together, or 0 if the device may still be
  // reached.
  int failureCode(Time now) const;

 private:
  // Returns whether all servers have answered that they don't know the device.
  bool IsDeviceUnknown() const;

  const std::string uid_;
  const RandomId sessionId_;
  const bool wakesDevice_;
  std::vector<Server> servers_;
  Time firstAnswerTime_;  // when a server has first answered whether the device is online
};

}  // namespace uidl
