// How the servers help to reach a device. The masters know which servers know it; those tell both
// sides where to knock, and one of them can relay what the sides can't send each other.
#pragma once

#include <optional>

#include "uidl/connect.h"
#include "uidl/connect/device_servers.h"
#include "uidl/connect/lan_search.h"
#include "uidl/connect/masters.h"
#include "uidl/connect/port_search.h"
#include "uidl/link/link.h"
#include "uidl/own_addresses.h"

namespace uidl {

// Works on the kit's thread for as long as it is a member, also when there is a road already: a
// better one may follow.
class Rendezvous final : public Member {
 public:
  struct Options {
    Limits limits;
    Manners manners;
    bool onlyLooks;  // whether the device is on line
  };

  Rendezvous(std::shared_ptr<Kit> kit, std::shared_ptr<Link> link,
             std::shared_ptr<const Masters> masters, const Options& options, PortSearch& ports,
             LanSearch& lan);

  // A master has named servers that may know the device.
  bool HasServers() const;
  // A server has it on line.
  bool knowsDevice() const { return knowsDevice_; }
  // Why the device can't be had; 0 as long as it may be.
  int failure() const { return failure_; }
  // Relays have been asked for so long.
  bool HasAskedRelaysFor(milliseconds time) const;
  // Nobody has answered for so long that nobody will.
  bool isStuck() const { return isStuck_; }
  // Why there is no road yet.
  int WhatIsMissing() const;
  // How the connect has ended. The servers are told; returns what others are to hear.
  Message SetResult(int result);
  // To all servers.
  void Tell(const Message& message) const;

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;

 private:
  enum class Step { kFindMasters, kAskMasters, kGreetServers, kAskForDevice, kOpenRoads, kOver };
  using Server = DeviceServers::Server;

  // With mutex_ held:
  void OnServerList(const Message& message);
  void OnServer(const Message& message, Server& server);
  void OnDeviceAnswer(const Message& message, Server& server);
  void OnDeviceKnown(const Message& message);
  void OnRelayAnswer(const Message& message, Server& server);
  void OnPunch(const Message& message);

  void Enter(Step step);
  // Sends what the step needs and says when to do so again.
  milliseconds Work(Clock::time_point now);
  void CheckAnswers(Clock::time_point now);
  bool IsSequential() const { return isOldDevice_ || !options_.manners.isParallel; }
  milliseconds PunchingTime() const;
  bool OneRouterChangesPorts() const;
  milliseconds PunchPeriod() const;
  milliseconds OpenRoads(Clock::time_point now);
  void SearchPorts();
  void RequestPunches();
  void RequestPunch(const Server& server);
  void RequestRelay();
  Message MakeReport(int result) const;
  void ReportToOldServer();
  void Ask(const Server& server);

  const std::shared_ptr<Kit> kit_;
  const std::shared_ptr<Link> link_;
  const std::shared_ptr<const Masters> masters_;
  const Options options_;
  PortSearch& ports_;
  LanSearch& lan_;
  const Clock::time_point start_ = Clock::now();
  std::atomic<bool> knowsDevice_ = false;
  std::atomic<int> failure_ = 0;
  std::atomic<bool> isStuck_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<void> outside_ = kit_->outside().Use();  // until there is a result
  Step step_ = Step::kFindMasters;
  Clock::time_point stepStart_ = start_;
  Clock::time_point next_;
  Clock::time_point nextQuestion_;
  DeviceServers servers_;
  sockaddr_in firstToKnow_{};  // the server that had the device on line first
  uint8_t deviceRouter_ = kUnknownRouter;
  bool isOldDevice_ = false;
  bool isDenied_ = false;         // as a master says
  std::optional<Message> punch_;  // tells where the device is
  Clock::time_point nextPunch_;
  Clock::time_point nextRelay_;
  Clock::time_point firstRelay_ = Clock::time_point::max();
  uint32_t extraPorts_ = 0;
  size_t nextServer_ = 0;
  bool searchesPorts_ = false;
};

}  // namespace uidl
