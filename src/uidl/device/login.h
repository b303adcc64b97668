// Logs a device in to its servers, so that clients find it from outside its local network.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "uidl/connect/masters.h"
#include "uidl/connect/network_check.h"
#include "uidl/device/server_link.h"
#include "uidl/endpoint.h"

namespace uidl {

// Logs in periodically while it is registered with the endpoint. All functions are thread-safe.
class Login final : public MessageHandler {
 public:
  using Mac = std::array<uint8_t, 6>;

  // Called on the endpoint's thread. The states are the UIDL_LOGIN_ values of uidl_device.h.
  struct Callbacks {
    std::function<void(int state, int error)> onState;
    // Called when a server's answer, or the lack of one, has changed the info bits.
    std::function<void(uint32_t info)> onInfo;
    // Called for each log-in message that is sent. Over TCP, the server's address is left empty.
    std::function<void(const Message& login, const sockaddr_in& server, bool isOverTcp)>
        onLoginSent;
    // Called when a server has confirmed that the device goes to sleep.
    std::function<void(const sockaddr_in& server)> onSleepAcknowledged;
  };

  struct Options {
    std::string uid;
    std::optional<Mac> mac;  // used instead of the network card's address
    bool usesOnlyTcp = false;
    bool requiresAdvanceMode = false;  // use only masters that offer the advance mode
    milliseconds networkCheckTimeout{10000};
  };

  Login(std::shared_ptr<Endpoint> endpoint, const Options& options, Callbacks callbacks);

  const std::string& uid() const { return uid_; }
  uint32_t infoBits() const { return info_; }
  int unansweredCount() const { return unansweredCount_; }
  int state() const { return state_; }
  int error() const { return error_; }  // why the log-in has failed, or 0
  // Returns whether the log-in has failed, or has ended because the device sleeps.
  bool hasEnded() const;

  // Returns whether a peer is one of the device's servers. Every port of a server's host counts,
  // and the TCP connection to a server.
  bool IsServer(const Peer& peer) const;
  // Sends a log-in to another port of this server, so that the server learns how the router chooses
  // ports. Called after the server has requested a hole punch to a client.
  void SendLoginToExtraPort(const sockaddr_in& server);
  // Tells the servers that the device goes to sleep, and ends the log-in. Calls onAsleep when all
  // servers have confirmed, or at the timeout, with the addresses of those that have.
  using OnAsleep = std::function<void(const std::vector<sockaddr_in>& servers)>;
  void GoToSleep(uint32_t serial, milliseconds timeout, OnAsleep onAsleep);
  void ReportError(int code, std::string_view name, std::string_view data);

  bool AcceptsMessage(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point now) override;
  void OnNewSocket() override;

 private:
  enum class Step {
    kFindMasters,
    kQueryMasters,
    kGreetServers,
    kConnectOverTcp,
    kLogIn,
    kGoToSleep,
    kEnded
  };
  struct Server {
    sockaddr_in address;
    sockaddr_in publicAddress{};  // this device's address as the server sees it
    int portChanges = 0;
  };

  // Call these with mutex_ locked. They queue callbacks, which RunPendingCallbacks calls without
  // the lock:
  void OnMasterAnswer(const Message& message);
  void OnLoginAnswer(const Message& message, Server* server, const Peer& from);
  void OnAcknowledged();
  bool MustLogInNow();
  bool MustReportRouterType() const;
  void EnterStep(Step step);
  milliseconds RunStep(Clock::time_point now);
  milliseconds AnnounceSleep(Clock::time_point now);
  void StartNetworkCheck();
  milliseconds LogIn(Clock::time_point now);
  void RefreshServerList(Clock::time_point now);
  void MoveToAnotherPort();
  Message MakeLoginMessage(uint32_t serial) const;
  void SendLogin(const Message& login);
  void EndWithError(int error);
  void SetState(int state, int error = 0);
  void SetInfoBits(uint32_t bits, bool isOn);
  Server* FindServer(const sockaddr_in& address);

  void RunPendingCallbacks(std::unique_lock<std::mutex>& lock);

  const std::shared_ptr<Endpoint> endpoint_;
  const std::string uid_;
  const Mac mac_;
  const bool usesOnlyTcp_;
  const bool requiresAdvanceMode_;
  const milliseconds networkCheckTimeout_;
  const std::shared_ptr<const MasterAddresses> masters_;
  const Callbacks callbacks_;
  std::atomic<uint32_t> info_ = 0;
  std::atomic<int> unansweredCount_ = 0;
  std::atomic<int> state_ = 0;
  std::atomic<int> error_ = 0;
  std::atomic<bool> hasNewSocket_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::function<void()>> pendingCallbacks_;
  Step step_ = Step::kFindMasters;
  Clock::time_point stepStart_ = Clock::now();
  Clock::time_point nextStep_;
  Clock::time_point nextKeepAlive_;
  Clock::time_point nextRefresh_;
  std::vector<Server> servers_;
  bool mustReplaceServers_ = false;
  bool lacksServers_ = false;  // a master has answered, but named no servers
  std::optional<NetworkCheck> network_;
  std::optional<ServerLink> tcp_;
  uint32_t serial_ = 0;
  std::chrono::seconds loginPeriod_;         // between two log-ins, if servers answer
  std::chrono::seconds announcedPeriod_{1};  // until the next log-in, as told to the servers
  int portChanges_ = 0;  // highest number of port changes that a server has seen
  bool hasChangedPort_ = false;
  bool hasReportedPortChanges_ = false;
  uint32_t extraPortCount_ = 0;
  milliseconds sleepTimeout_{0};
  OnAsleep onAsleep_;
  std::vector<sockaddr_in> sleepAcknowledgedBy_;  // servers that have confirmed the sleep
};

}  // namespace uidl
