// Reaches a device over UDP with the help of its servers. The master servers name these servers,
// which then arrange hole punching or relay the session.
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

// Runs on the endpoint's thread. When the session uses a relay, hole punching continues, so that
// the session can change to a direct route.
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

  // Returns whether a master server has named the device's servers.
  bool KnowsDeviceServers() const;
  // Returns whether a server has reported that the device is online.
  bool isDeviceOnline() const { return isDeviceOnline_; }
  // Returns the error if the servers can't help to reach the device, or 0 while they may still
  // help.
  int failureCode() const { return failureCode_; }
  // Returns whether the first relay request was sent at least this long ago.
  bool HasWaitedForRelays(milliseconds duration) const;
  // Returns whether the attempt has timed out: no address of a master server is known, or the
  // servers haven't answered for 60 seconds.
  bool hasTimedOut() const { return hasTimedOut_; }
  // Returns the error that explains why there is no route yet.
  int GetErrorForMissingRoute() const;
  // Reports to the device's servers how the attempt to connect has ended. Returns the report, so
  // that the caller can also send it over TCP.
  Message SendResultReport(int result);
  // Sends a message to all servers of the device.
  void SendToServers(const Message& message) const;

  bool AcceptsMessage(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point now) override;

 private:
  enum class Step { kFindMasters, kQueryMasters, kGreetServers, kQueryDevice, kOpenRoutes, kEnded };
  using Server = DeviceServers::Server;

  // Call these functions with mutex_ locked:
  void AddListedServers(const Message& masterAnswer);
  void DispatchServerAnswer(const Message& message, Server& server);
  void HandlePresenceAnswer(const Message& message, Server& server);
  void OnDeviceOnline(const Message& message);
  void HandleRelayAnswer(const Message& message, Server& server);
  void TryDeviceAddresses(const Message& punchRequest);

  void EnterStep(Step step);
  // Sends the messages of the current step. Returns how long to wait before calling this function
  // again.
  milliseconds RunCurrentStep(Clock::time_point now);
  void UpdateFailureCode(Clock::time_point now);
  bool RequestsRelaysAfterHolePunching() const {
    return isOldDevice_ || !options_.connectOptions.requestsRelaysWhilePunching;
  }
  milliseconds HolePunchingDuration() const;
  bool ExactlyOneRouterChangesPorts() const;
  milliseconds HolePunchRequestInterval() const;
  milliseconds OpenRoutes(Clock::time_point now);
  void TryPunchingManyPorts();
  void RequestHolePunching();
  void RequestHolePunchingFrom(const Server& server);
  void RequestRelay();
  Message MakeResultReport(int result) const;
  void ReportSuccessToOldServer();
  void SendPresenceQuery(const Server& server);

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

  // Keeps the list of public addresses from being cleared until the attempt has a result.
  std::shared_ptr<void> publicAddressUse_ = endpoint_->publicAddresses().StartUsingAddresses();
  Step step_ = Step::kFindMasters;
  Clock::time_point stepStart_ = start_;
  Clock::time_point nextStepTime_;
  Clock::time_point nextQueryTime_;
  DeviceServers servers_;
  sockaddr_in firstServerWithDevice_{};  // the first server that has reported the device online
  uint8_t deviceRouter_ = kUnknownRouter;
  bool isOldDevice_ = false;
  bool isDenied_ = false;  // a master server has refused to name the device's servers
  // The last punch request that a server has sent. It contains the device's addresses.
  std::optional<Message> punchRequest_;
  Clock::time_point nextPunchRequestTime_;
  Clock::time_point nextRelayRequestTime_;
  Clock::time_point firstRelayRequestTime_ = Clock::time_point::max();
  uint32_t extraPortCount_ = 0;
  size_t nextServerIndex_ = 0;
  bool searchesPorts_ = false;
};

}  // namespace uidl
