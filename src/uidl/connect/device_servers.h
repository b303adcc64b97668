// The servers that may know a device: what a client asks them, and what their answers mean. Datagrams
// and connections only carry that.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "uidl/wire/message.h"

namespace uidl {

// Protocol versions from which on servers know random ids, and want to hear how connects end.
constexpr uint8_t kNewServer = 10;
constexpr uint8_t kReportServer = 12;

// An answer's word of the device: it knows sessions by 16 bits of their ids, or the server does.
bool IsOldDevice(const Message& answer);

// Why a server doesn't help, whichever question it answers; 0 when it does, or may when it is asked
// again.
int ReadRefusal(const Message& answer);

// Whoever uses it guards it, and tells the time.
class DeviceServers {
 public:
  using Time = base::Clock::time_point;
  struct Server {
    sockaddr_in address;
    uint8_t version = 0;  // of its protocol; 0 until it has answered
    enum { kSilent, kKnowsDevice, kKnowsItAsleep, kDoesNotKnowIt } answer = kSilent;
    int32_t lastSeen = -1;  // the device, in milliseconds; negative: not known
    bool relays = false;
    bool isChosen = false;  // as the relay
  };

  DeviceServers(std::string uid, const RandomId& session, bool wakesDevice)
      : uid_(std::move(uid)), session_(session), wakesDevice_(wakesDevice) {}

  // False when it is listed already, or too many are. The others' answers wait for the new one's.
  bool Add(const sockaddr_in& address, Time now);
  Server* Find(const sockaddr_in& address);
  const std::vector<Server>& all() const { return all_; }

  // Whether the device is on line. Wakes it, if that is wanted.
  Message Question(const Server& server) const;
  // Whether it would be the relay, and to begin with that.
  Message RelayRequest(const Server& server, bool isOldDevice) const;
  Message RelayStart(const Server& server, bool isOldDevice, uint32_t router) const;

  // Both return why it doesn't help, as above.
  int OnDeviceAnswer(const Message& answer, Server& server, Time now);
  // The first to offer that is chosen.
  int OnRelayAnswer(const Message& answer, Server& server);

  bool HasRelay() const;
  // Silent ones may still answer: others have done so only now.
  bool MayAnswer(Time now) const;
  // Servers may have heard of the device at different times: the latest word counts.
  bool IsAsleep(Time now) const;
  // Why the device can't be had, as they say together; 0 as long as it may be.
  int failure(Time now) const;

 private:
  bool IsUnknown() const;  // the device, to all of them

  const std::string uid_;
  const RandomId session_;
  const bool wakesDevice_;
  std::vector<Server> all_;
  Time firstAnswer_;  // about the device
};

}  // namespace uidl
