// Reaches a device with the help of servers, over UDP. The masters name the device's servers. These
// servers arrange hole punching, and one of them can be the relay.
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

// Runs on the endpoint's thread. When the session has a route over a relay, hole punching
// continues, so that the session can change to a direct route.
class Rendezvous final : public Member {
 public:
  struct Options {
    Limits limits;
    Manners manners;
    bool onlyLooks;  // only find out whether the device is online
  };

  Rendezvous(std::shared_ptr<Kit> kit, std::shared_ptr<Link> link,
             std::shared_ptr<const Masters> masters, const Options& options, PortSearch& ports,
             LanSearch& lan);

  // Returns whether a master has named the device's servers.
  bool HasServers() const;
  // Returns whether a server has reported that the device is online.
  bool knowsDevice() const { return knowsDevice_; }
  // Returns the error if the device can't be reached with the servers' help, or 0 while it still
  // may.
  int failure() const { return failure_; }
  // Returns whether the first relay request was sent at least this long ago.
  bool HasAskedRelaysFor(milliseconds time) const;
  // Returns whether the attempt is stuck: no master has an address, or the masters or servers
  // haven't answered for 60 seconds.
  bool isStuck() const { return isStuck_; }
  // Returns the error that explains why there is no route yet.
  int WhatIsMissing() const;
  // Reports the result of the connect to the servers. Returns the report, so that the caller can
  // also send it over TCP.
  Message SetResult(int result);
  // Sends a message to all servers of the device.
  void Tell(const Message& message) const;

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;

 private:
  enum class Step { kFindMasters, kAskMasters, kGreetServers, kAskForDevice, kOpenRoads, kOver };
  using Server = DeviceServers::Server;

  // Call these functions with mutex_ locked:
  void OnServerList(const Message& message);
  void OnServer(const Message& message, Server& server);
  void OnDeviceAnswer(const Message& message, Server& server);
  void OnDeviceKnown(const Message& message);
  void OnRelayAnswer(const Message& message, Server& server);
  void OnPunch(const Message& message);

  void Enter(Step step);
  // Sends the messages of the current step. Returns after what time to do so again.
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
  // Keeps this machine's public addresses from being cleared. Released when there is a result.
  std::shared_ptr<void> outside_ = kit_->outside().Use();
  Step step_ = Step::kFindMasters;
  Clock::time_point stepStart_ = start_;
  Clock::time_point next_;
  Clock::time_point nextQuestion_;
  DeviceServers servers_;
  sockaddr_in firstToKnow_{};  // the first server that has reported the device online
  uint8_t deviceRouter_ = kUnknownRouter;
  bool isOldDevice_ = false;
  bool isDenied_ = false;         // a master has denied the device
  std::optional<Message> punch_;  // the last punch request, which has the device's addresses
  Clock::time_point nextPunch_;
  Clock::time_point nextRelay_;
  Clock::time_point firstRelay_ = Clock::time_point::max();
  uint32_t extraPorts_ = 0;
  size_t nextServer_ = 0;
  bool searchesPorts_ = false;
};

}  // namespace uidl
