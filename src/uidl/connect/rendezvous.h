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
#include "uidl/public_addresses.h"

namespace uidl {

// Runs on the endpoint's thread. When the session has a route over a relay, hole punching
// continues, so that the session can change to a direct route.
class Rendezvous final : public MessageHandler {
 public:
  struct Options {
    ConnectTimeouts timeouts;
    ConnectOptions connectOptions;
    bool onlyChecksPresence;  // only find out whether the device is online
  };

  Rendezvous(std::shared_ptr<Endpoint> endpoint, std::shared_ptr<Link> link,
             std::shared_ptr<const MasterAddresses> masters, const Options& options,
             PortSearch& portSearch, LanSearch& lanSearch);

  // Returns whether a master has named the device's servers.
  bool HasServers() const;
  // Returns whether a server has reported that the device is online.
  bool isDeviceOnline() const { return isDeviceOnline_; }
  // Returns the error if the device can't be reached with the servers' help, or 0 while it still
  // may.
  int failureCode() const { return failureCode_; }
  // Returns whether the first relay request was sent at least this long ago.
  bool HasRequestedRelaysFor(milliseconds duration) const;
  // Returns whether the attempt is stuck: no master has an address, or the masters or servers
  // haven't answered for 60 seconds.
  bool hasTimedOut() const { return hasTimedOut_; }
  // Returns the error that explains why there is no route yet.
  int NoRouteError() const;
  // Reports the result of the connect to the servers. Returns the report, so that the caller can
  // also send it over TCP.
  Message ReportResult(int result);
  // Sends a message to all servers of the device.
  void SendToServers(const Message& message) const;

  bool AcceptsMessage(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point now) override;

 private:
  enum class Step { kFindMasters, kQueryMasters, kGreetServers, kQueryDevice, kOpenRoutes, kEnded };
  using Server = DeviceServers::Server;

  // Call these functions with mutex_ locked:
  void OnServerList(const Message& message);
  void OnServerAnswer(const Message& message, Server& server);
  void OnDeviceAnswer(const Message& message, Server& server);
  void OnDeviceOnline(const Message& message);
  void OnRelayAnswer(const Message& message, Server& server);
  void OnPunchRequest(const Message& message);

  void EnterStep(Step step);
  // Sends the messages of the current step. Returns after what time to do so again.
  milliseconds RunStep(Clock::time_point now);
  void CheckForFailure(Clock::time_point now);
  bool RequestsRelaysAfterPunching() const {
    return isOldDevice_ || !options_.connectOptions.requestsRelaysWhilePunching;
  }
  milliseconds PunchingDuration() const;
  bool OneRouterChangesPorts() const;
  milliseconds PunchRequestInterval() const;
  milliseconds OpenRoutes(Clock::time_point now);
  void StartPortSearch();
  void RequestPunches();
  void RequestPunch(const Server& server);
  void RequestRelay();
  Message MakeResultReport(int result) const;
  void ReportToOldServer();
  void QueryDevice(const Server& server);

  const std::shared_ptr<Endpoint> endpoint_;
  const std::shared_ptr<Link> link_;
  const std::shared_ptr<const MasterAddresses> masters_;
  const Options options_;
  PortSearch& portSearch_;
  LanSearch& lanSearch_;
  const Clock::time_point start_ = Clock::now();
  std::atomic<bool> isDeviceOnline_ = false;
  std::atomic<int> failureCode_ = 0;
  std::atomic<bool> hasTimedOut_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  // Keeps this machine's public addresses from being cleared. Released when there is a result.
  std::shared_ptr<void> publicAddressUse_ = endpoint_->publicAddresses().StartUsing();
  Step step_ = Step::kFindMasters;
  Clock::time_point stepStart_ = start_;
  Clock::time_point nextStepTime_;
  Clock::time_point nextQueryTime_;
  DeviceServers servers_;
  sockaddr_in firstServerWithDevice_{};  // the first server that has reported the device online
  uint8_t deviceRouter_ = kUnknownRouter;
  bool isOldDevice_ = false;
  bool isDenied_ = false;                // a master has denied the device
  std::optional<Message> punchRequest_;  // the last punch request, which has the device's addresses
  Clock::time_point nextPunchRequestTime_;
  Clock::time_point nextRelayRequestTime_;
  Clock::time_point firstRelayRequestTime_ = Clock::time_point::max();
  uint32_t extraPortCount_ = 0;
  size_t nextServerIndex_ = 0;
  bool searchesPorts_ = false;
};

}  // namespace uidl
