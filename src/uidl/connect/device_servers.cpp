#include "uidl/connect/device_servers.h"

#include <algorithm>

#include "uidl.h"

namespace uidl {
namespace {

// Servers know for certain whether a device sleeps from this protocol version on.
constexpr uint8_t kSleepServer = 18;
// Servers can wake a device from this protocol version on.
constexpr uint8_t kWakingServer = 19;
// Servers can wake a device as part of a relay request from this protocol version on.
constexpr uint8_t kWakingRelay = 20;

constexpr std::chrono::seconds kAnswerTime{2};  // from the first server's answer to the last one's

// Reads a server's result, an i32 at offset 36. 0 means success.
int32_t ReadResult(const Message& answer) {
  return answer.Number(36);
}

// Makes a request to a server, with the device's uid at offset 16.
Message MakeQuestion(Command command, size_t size, const std::string& uid) {
  Message question(command, kToServer, size);
  question.Set(16, uid);
  return question;
}

}  // namespace

// The answer has the device's library version (u32) at offset 56.
bool IsOldDevice(const Message& answer) {
  constexpr uint32_t kNewDevice = 0x010E0000;
  return answer.Byte(2) < kNewServer || answer.Number(56) < kNewDevice;
}

int ReadRefusal(const Message& answer) {
  enum { kDeviceIsFull = -1, kRelayLimit = -5, kServerRefuses = -6 };
  const int32_t result = ReadResult(answer);
  if (result == kServerRefuses) return UIDL_ER_REFUSED_BY_SERVER;
  if (answer.command() == MSG_PRECHECK_ERR) return 0;
  return result == kDeviceIsFull ? UIDL_ER_DEVICE_FULL
         : result == kRelayLimit ? UIDL_ER_RELAY_LIMIT
                                 : 0;
}

bool DeviceServers::Add(const sockaddr_in& address, Time now) {
  constexpr size_t kMost = 32;
  if (Find(address) || all_.size() >= kMost) return false;
  all_.push_back({address});
  if (firstAnswer_ != Time()) firstAnswer_ = now;
  return true;
}

DeviceServers::Server* DeviceServers::Find(const sockaddr_in& address) {
  const auto isIt = [&](const Server& server) { return IsSame(server.address, address); };
  const auto found = std::ranges::find_if(all_, isIt);
  return found == all_.end() ? nullptr : &*found;
}

Message DeviceServers::Question(const Server& server) const {
  const bool wakes = wakesDevice_ && server.version >= kWakingServer;
  return wakes ? MakeQuestion(MSG_PRECHECK2, 40, uid_) : MakeQuestion(MSG_PRECHECK, 36, uid_);
}

// Fields of the message, by byte offset:
//   16  uid of the device; the message ends here for older devices
//   36  random id of the session
//   44  u32 60000; in the form that also wakes the device, 60
//   48  u32 5, only in the form that also wakes the device
Message DeviceServers::RelayRequest(const Server& server, bool isOldDevice) const {
  if (isOldDevice) return MakeQuestion(MSG_RLY_REQUEST, 36, uid_);
  const bool wakes = wakesDevice_ && server.version >= kWakingRelay;
  Message request =
      wakes ? MakeQuestion(MSG_RLY_REQUEST2, 52, uid_) : MakeQuestion(MSG_RLY_REQUEST, 48, uid_);
  request.Set(36, session_);
  request.Set(44, wakes ? 60 : 60000);
  if (wakes) request.Set(48, 5);
  return request;
}

// Fields of the message, by byte offset:
//   16  uid of the device; the message ends here for older devices
//   36  random id of the session
//   44  u32: 1 if the session is to use this relay
//   48  u32 library version of this side
//   52  u32 protocol version of this side
//   56  u32 type of this side's router
Message DeviceServers::RelayStart(const Server& server, bool isOldDevice, uint32_t router) const {
  if (isOldDevice) return MakeQuestion(MSG_RLY_SESSION_INFO_REQUEST, 36, uid_);
  Message start = MakeQuestion(MSG_RLY_SESSION_INFO_REQUEST, 60, uid_);
  start.Set(36, session_);
  start.Set(44, server.isChosen);
  start.Set(48, kKitVersion);
  start.Set(52, 20);
  start.Set(56, router);
  return start;
}

// The answer says how many seconds ago the server has heard from the device. This u32 is at offset
// 36. If the device sleeps, it is at offset 40 or missing.
int DeviceServers::OnDeviceAnswer(const Message& answer, Server& server, Time now) {
  constexpr int32_t kMostSeconds = 1000000;
  const auto milliseconds = [](uint32_t seconds) {
    return seconds > kMostSeconds ? -1 : static_cast<int32_t>(seconds) * 1000;
  };
  server.version = answer.Byte(2);
  switch (answer.command()) {
    case MSG_PRECHECK_ERR:
      return ReadRefusal(answer);
    case MSG_PRECHECK_UNKNOWN:
      server.answer = Server::kDoesNotKnowIt;
      break;
    case MSG_PRECHECK_SLEEPING:
      server.answer = Server::kKnowsItAsleep;
      server.lastSeen = answer.size() > 40 ? milliseconds(answer.Number(40)) : -1;
      break;
    default:
      server.answer = Server::kKnowsDevice;
      server.lastSeen = milliseconds(answer.Number(36));
      break;
  }
  if (firstAnswer_ == Time()) firstAnswer_ = now;
  return 0;
}

int DeviceServers::OnRelayAnswer(const Message& answer, Server& server) {
  server.version = answer.Byte(2);
  if (ReadResult(answer) != 0) return ReadRefusal(answer);
  server.relays = true;
  if (!HasRelay()) server.isChosen = true;
  return 0;
}

bool DeviceServers::HasRelay() const {
  return std::ranges::any_of(all_, &Server::isChosen);
}

bool DeviceServers::MayAnswer(Time now) const {
  return now - firstAnswer_ < kAnswerTime;
}

bool DeviceServers::IsUnknown() const {
  const auto isUnknown = [](const Server& one) { return one.answer == Server::kDoesNotKnowIt; };
  return !all_.empty() && std::ranges::all_of(all_, isUnknown);
}

bool DeviceServers::IsAsleep(Time now) const {
  constexpr int32_t kTooLongAgo = 600000;
  if (wakesDevice_) return false;
  size_t asleep = 0;
  size_t others = 0;
  const Server* latest = nullptr;
  for (const Server& server : all_) {
    if (server.answer == Server::kSilent) continue;
    const bool isAsleep = server.answer == Server::kKnowsItAsleep;
    ++(isAsleep ? asleep : others);
    const bool isWord = server.answer != Server::kDoesNotKnowIt && server.lastSeen >= 0 &&
                        server.lastSeen < kTooLongAgo;
    if (isWord && (!latest || server.lastSeen < latest->lastSeen)) latest = &server;
  }
  if (asleep == 0) return false;
  if (asleep == all_.size()) return true;
  if (MayAnswer(now)) return false;
  if (others == 0) return true;
  const auto isOld = [](const Server& one) {
    return one.version != 0 && one.version < kSleepServer;
  };
  if (std::ranges::any_of(all_, isOld)) return true;
  return latest && latest->answer == Server::kKnowsItAsleep;
}

int DeviceServers::failure(Time now) const {
  if (IsUnknown()) return UIDL_ER_UNKNOWN_DEVICE;
  const bool isRelaying = std::ranges::any_of(all_, &Server::relays);
  return !isRelaying && IsAsleep(now) ? UIDL_ER_DEVICE_ASLEEP : 0;
}

}  // namespace uidl
