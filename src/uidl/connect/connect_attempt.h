// An attempt to connect to a device. It searches the local network, uses servers for hole punching
// and relays, and keeps the best route.
#pragma once

#include <functional>
#include <optional>

#include "uidl/connect.h"
#include "uidl/connect/connect_decision.h"
#include "uidl/connect/lan_search.h"
#include "uidl/connect/network_check.h"
#include "uidl/connect/port_search.h"
#include "uidl/connect/rendezvous.h"
#include "uidl/connect/tcp_relay.h"

namespace uidl {

// Converts a device's id to its normal form: the first 20 characters, in upper case. Returns "" if
// they aren't 20 letters and digits.
std::string NormalizeUid(const std::string& text);

// An attempt continues after the session has opened, since a better route may be found later. All
// functions are thread-safe, except the overridden ones, which only the endpoint's thread calls.
class ConnectAttempt final : public MessageHandler {
 public:
  struct Options {
    std::string uid;
    ConnectTimeouts timeouts;
    ConnectOptions connectOptions;
    bool onlyChecksPresence = false;  // find out whether the device is online, but open no session
    // The result if the attempt times out. If this is 0, the result is the error that explains best
    // why there is no route to the device.
    int timeoutResult = 0;
  };
  // Called once, on the endpoint's thread. The result is 0 if the attempt has succeeded, otherwise
  // a negative error.
  using ResultCallback = std::function<void(int result)>;

  static std::shared_ptr<ConnectAttempt> Start(const std::shared_ptr<Endpoint>& endpoint,
                                               const Options& options,
                                               std::shared_ptr<void> sessionSlot,
                                               ResultCallback callback = nullptr);
  // Closes the session and ends the attempt. The callback isn't called any more after this returns.
  void Close();

  // Gives up with the result UIDL_ER_STOPPED.
  void Stop();
  // Waits for the result and returns it. Set stop to true to give up early.
  int WaitForResult(const std::atomic<bool>& stop);
  const std::shared_ptr<Link>& link() const { return link_; }
  // Reports an error to the device's servers.
  void ReportErrorToServers(int code, std::string_view errorName, std::string_view data);

  bool AcceptsMessage(const Message&) const override { return false; }
  void OnMessage(const Message&, const Peer&) override {}
  Clock::time_point RunDueTasks(Clock::time_point now) override;

 private:
  ConnectAttempt(const std::shared_ptr<Endpoint>& endpoint, const Options& options,
                 std::shared_ptr<void> sessionSlot, ResultCallback callback);

  ConnectFindings GatherFindings(Clock::time_point now) const;
  bool CanQueryMasterServers() const;
  // Starts to search for a TCP relay if the other routes have failed for a while. Also checks this
  // machine's internet connection if no server answers over UDP.
  void StartFallbackRoutes(Clock::time_point now);
  // Returns the error that explains best why there is no route yet.
  int GetErrorForMissingRoute() const;
  void FinishAttempt(int result);

  const std::shared_ptr<Endpoint> endpoint_;
  const Options options_;
  const Clock::time_point start_ = Clock::now();
  const std::shared_ptr<const MasterAddresses> masters_;
  const std::shared_ptr<Link> link_;
  std::atomic<bool> isStopped_ = false;

  // Used only by the endpoint's thread:
  ResultCallback callback_;
  Clock::time_point nextSearchTime_;
  Clock::time_point searchRepeatTime_;  // when to send the last search again, in case it was lost

  std::optional<NetworkCheck> networkCheck_;
  std::optional<TcpRelay> tcpRelay_;
  PortSearch portSearch_;
  RegisteredHandler<LanSearch> lanSearch_;
  RegisteredHandler<Rendezvous> rendezvous_;

  std::mutex mutex_;
  std::condition_variable finished_;
  int result_ = kUndecided;  // guarded by mutex_
};

}  // namespace uidl
