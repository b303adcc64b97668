#include "uidl/connect/device_servers.h"

#include <algorithm>

#include "uidl.h"

namespace uidl {
namespace {

// From this protocol version on, servers know for certain whether a device sleeps.
constexpr uint8_t kFirstSleepProtocol = 18;
// From this protocol version on, servers can wake a device.
constexpr uint8_t kFirstWakingProtocol = 19;
// From this protocol version on, servers can wake a device when they receive a relay request.
constexpr uint8_t kFirstWakingRelayProtocol = 20;

// How long to wait for the other servers after the first server has answered.
constexpr std::chrono::seconds kAnswerTimeout{2};

// Reads a server's result, an i32 at offset 36. 0 means success.
int32_t ReadResult(const Message& answer) {
  return answer.Number32(36);
}

// Makes a request to a server, with the device's uid at offset 16.
Message MakeServerRequest(Command command, size_t size, const std::string& uid) {
  Message request(command, kToServer, size);
  request.SetText(16, uid);
  return request;
}

}  // namespace

// The answer has the device's library version (u32) at offset 56.
bool RequiresShortSessionId(const Message& answer) {
  constexpr uint32_t kFirstNewDevice = 0x010E0000;
  return answer.Byte(2) < kFirstRandomIdProtocol || answer.Number32(56) < kFirstNewDevice;
}

int ReadRefusalError(const Message& answer) {
  enum { kDeviceIsFull = -1, kRelayLimit = -5, kServerRefuses = -6 };
  const int32_t result = ReadResult(answer);
  if (result == kServerRefuses) return UIDL_ER_REFUSED_BY_SERVER;
  if (answer.command() == MSG_PRECHECK_ERR) return 0;
  return result == kDeviceIsFull ? UIDL_ER_DEVICE_FULL
         : result == kRelayLimit ? UIDL_ER_RELAY_LIMIT
                                 : 0;
}

bool DeviceServers::AddServer(const sockaddr_in& address, Time now) {
  constexpr size_t kMaxServers = 32;
  if (FindServer(address) || servers_.size() >= kMaxServers) return false;
  servers_.push_back({address});
  if (answerTimeoutStart_ != Time()) answerTimeoutStart_ = now;
  return true;
}

DeviceServers::Server* DeviceServers::FindServer(const sockaddr_in& address) {
  const auto isIt = [&](const Server& server) { return IsSameAddress(server.address, address); };
  const auto found = std::ranges::find_if(servers_, isIt);
  return found == servers_.end() ? nullptr : &*found;
}

Message DeviceServers::MakePresenceQuery(const Server& server) const {
  const bool wakes = wakesDevice_ && server.protocolVersion >= kFirstWakingProtocol;
  return wakes ? MakeServerRequest(MSG_PRECHECK2, 40, uid_)
               : MakeServerRequest(MSG_PRECHECK, 36, uid_);
}

// Fields of the message, by byte offset:
//   16  uid of the device; the message ends here for older devices
//   36  random id of the session
//   44  u32: the number 60000, or 60 if the request also wakes the device
//   48  u32: the number 5; this field exists only if the request also wakes the device
Message DeviceServers::MakeRelayRequest(const Server& server, bool isOldDevice) const {
  if (isOldDevice) return MakeServerRequest(MSG_RLY_REQUEST, 36, uid_);
  const bool wakes = wakesDevice_ && server.protocolVersion >= kFirstWakingRelayProtocol;
  Message request = wakes ? MakeServerRequest(MSG_RLY_REQUEST2, 52, uid_)
                          : MakeServerRequest(MSG_RLY_REQUEST, 48, uid_);
  request.SetId(36, sessionId_);
  request.SetNumber32(44, wakes ? 60 : 60000);
  if (wakes) request.SetNumber32(48, 5);
  return request;
}

// Fields of the message, by byte offset:
//   16  uid of the device; the message ends here for older devices
//   36  random id of the session
//   44  u32: 1 if the session is to use this relay
//   48  u32 library version of this side
//   52  u32 protocol version of this side
//   56  u32 type of this side's router
Message DeviceServers::MakeRelayStartMessage(const Server& server, bool isOldDevice,
                                             uint32_t ownRouterType) const {
  if (isOldDevice) return MakeServerRequest(MSG_RLY_SESSION_INFO_REQUEST, 36, uid_);
  Message start = MakeServerRequest(MSG_RLY_SESSION_INFO_REQUEST, 60, uid_);
  start.SetId(36, sessionId_);
  start.SetNumber32(44, server.isChosenRelay);
  start.SetNumber32(48, kLibraryVersion);
  start.SetNumber32(52, 20);
  start.SetNumber32(56, ownRouterType);
  return start;
}

// The answer says how many seconds ago the server last received data from the device (u32 at offset
// 36). If the device sleeps, this number is at offset 40, or missing.
int DeviceServers::StorePresenceOrGetError(const Message& answer, Server& server, Time now) {
  constexpr int32_t kMaxSeconds = 1000000;
  const auto milliseconds = [](uint32_t seconds) {
    return seconds > kMaxSeconds ? -1 : static_cast<int32_t>(seconds) * 1000;
  };
  server.protocolVersion = answer.Byte(2);
  switch (answer.command()) {
    case MSG_PRECHECK_ERR:
      return ReadRefusalError(answer);
    case MSG_PRECHECK_UNKNOWN:
      server.answer = Server::kDeviceUnknown;
      break;
    case MSG_PRECHECK_SLEEPING:
      server.answer = Server::kDeviceAsleep;
      server.deviceLastSeenMs = answer.size() > 40 ? milliseconds(answer.Number32(40)) : -1;
      break;
    default:
      server.answer = Server::kDeviceOnline;
      server.deviceLastSeenMs = milliseconds(answer.Number32(36));
      break;
  }
  if (answerTimeoutStart_ == Time()) answerTimeoutStart_ = now;
  return 0;
}

int DeviceServers::ChooseRelayOrGetError(const Message& answer, Server& server) {
  server.protocolVersion = answer.Byte(2);
  if (ReadResult(answer) != 0) return ReadRefusalError(answer);
  server.canRelay = true;
  if (!HasChosenRelay()) server.isChosenRelay = true;
  return 0;
}

bool DeviceServers::HasChosenRelay() const {
  return std::ranges::any_of(servers_, &Server::isChosenRelay);
}

bool DeviceServers::IsWaitingForAnswers(Time now) const {
  return now - answerTimeoutStart_ < kAnswerTimeout;
}

bool DeviceServers::IsDeviceUnknown() const {
  const auto isUnknown = [](const Server& one) { return one.answer == Server::kDeviceUnknown; };
  return !servers_.empty() && std::ranges::all_of(servers_, isUnknown);
}

bool DeviceServers::IsDeviceAsleep(Time now) const {
  constexpr int32_t kMaxLastSeenMs = 600000;
  if (wakesDevice_) return false;
  size_t asleep = 0;
  size_t others = 0;
  const Server* latest = nullptr;
  for (const Server& server : servers_) {
    if (server.answer == Server::kNoAnswer) continue;
    const bool isAsleep = server.answer == Server::kDeviceAsleep;
    ++(isAsleep ? asleep : others);
    const bool isRecentReport = server.answer != Server::kDeviceUnknown &&
                                server.deviceLastSeenMs >= 0 &&
                                server.deviceLastSeenMs < kMaxLastSeenMs;
    if (isRecentReport && (!latest || server.deviceLastSeenMs < latest->deviceLastSeenMs))
      latest = &server;
  }
  if (asleep == 0) return false;
  if (asleep == servers_.size()) return true;
  if (IsWaitingForAnswers(now)) return false;
  if (others == 0) return true;
  const auto isOld = [](const Server& one) {
    return one.protocolVersion != 0 && one.protocolVersion < kFirstSleepProtocol;
  };
  if (std::ranges::any_of(servers_, isOld)) return true;
  return latest && latest->answer == Server::kDeviceAsleep;
}

int DeviceServers::failureCode(Time now) const {
  if (IsDeviceUnknown()) return UIDL_ER_UNKNOWN_DEVICE;
  const bool isRelaying = std::ranges::any_of(servers_, &Server::canRelay);
  return !isRelaying && IsDeviceAsleep(now) ? UIDL_ER_DEVICE_ASLEEP : 0;
}

}  // namespace uidl
