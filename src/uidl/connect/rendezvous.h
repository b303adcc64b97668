// How the servers help to reach a device. The masters know which servers know it; those tell both
// sides where to knock, and one of them can relay what the sides can't send each other.
#pragma once

#include <optional>

#include "uidl/connect/lan_search.h"
#include "uidl/connect/masters.h"
#include "uidl/connect/own_addresses.h"
#include "uidl/connect/port_search.h"
#include "uidl/link/link.h"

namespace uidl {

// Works on the kit's thread until it is destroyed, also when there is a road already: a better one
// may follow.
class Rendezvous final : public Member {
 public:
  // Punching is tried for as long as the limit says, 0: not at all.
  Rendezvous(std::shared_ptr<Kit> kit, std::shared_ptr<const Masters> masters, PortSearch& ports,
             LanSearch& lan, std::shared_ptr<Link> link, milliseconds punchingLimit);

  // Why there is no road through the servers; 0 as long as there may be one.
  int failure() const { return failure_; }
  // Why there is none yet.
  int WhatIsMissing() const;
  // How the connect has ended. The servers are told.
  void SetResult(int result);

 private:
  enum class Step { kFindMasters, kAskMasters, kGreetServers, kAskForDevice, kOpenRoads, kOver };
  struct Server {
    sockaddr_in address;
    uint8_t version = 0;
    enum { kSilent, kKnowsDevice, kKnowsItAsleep, kDoesNotKnowIt } answer = kSilent;
    bool relays = false;
  };

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;

  void OnPunch(const Message& message);
  void OnServerList(const Message& message);
  void OnDeviceAnswer(const Message& message, Server& server);
  void OnRelayAnswer(const Message& message, Server& server);

  void Enter(Step step);
  // Sends what the step needs and says when to do so again.
  milliseconds Work(Clock::time_point now);
  milliseconds PunchingTime() const;
  milliseconds OpenRoads(Clock::time_point now);
  void CheckAnswers();
  void SearchPorts();
  void RequestPunch(const Server& server);
  void RequestRelay();
  void Report(int result);
  void SendToServers(const Message& message);
  Server* FindServer(const sockaddr_in& address);
  sockaddr_in ExtraPort(const sockaddr_in& server);

  const std::shared_ptr<Kit> kit_;
  PortSearch& ports_;
  LanSearch& lan_;
  const std::shared_ptr<Link> link_;
  const std::shared_ptr<const Masters> masters_;
  const milliseconds punchingLimit_;
  const Clock::time_point start_ = Clock::now();
  std::atomic<int> failure_ = 0;
  std::atomic<Step> step_ = Step::kFindMasters;  // set by the kit's thread

  std::mutex mutex_;
  // Guarded by mutex_:
  Clock::time_point next_;
  Clock::time_point stepStart_;
  std::vector<Server> servers_;
  const Server* relay_ = nullptr;  // the first that accepted
  uint8_t deviceRouter_ = 0;
  std::optional<Message> punch_;  // tells where the device is
  bool isOldDevice_ = false;
  OwnAddresses own_;
  uint32_t ticks_ = 0;
  uint32_t extraPorts_ = 0;
  bool searchesPorts_ = false;
};

}  // namespace uidl
