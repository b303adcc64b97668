// Logs a device in to its servers, so that clients outside its local network can find it.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "uidl/connect/masters.h"
#include "uidl/connect/network_check.h"
#include "uidl/device/server_link.h"
#include "uidl/endpoint.h"

namespace uidl {

// Begins to log in when it is added to an endpoint, and repeats the log-in periodically. All
// functions are thread-safe.
class Login final : public MessageHandler {
 public:
  using Mac = std::array<uint8_t, 6>;

  // These functions are called on the endpoint's thread. "state" is a UIDL_LOGIN_ value of
  // uidl_device.h.
  struct Callbacks {
    std::function<void(int state, int error)> onState;
    // Called when UIDL_LOGIN_INFO_ACKNOWLEDGED or UIDL_LOGIN_INFO_ASLEEP has changed. "info" is the
    // sum of all UIDL_LOGIN_INFO_ flags that are set.
    std::function<void(uint32_t info)> onInfo;
    // Called for each log-in message that was sent to a server. Messages that announce the device's
    // sleep aren't reported. For a message sent over TCP, "server" is empty.
    std::function<void(const Message& login, const sockaddr_in& server, bool isOverTcp)>
        onLoginSent;
    // Called when a server has confirmed that the device goes to sleep.
    std::function<void(const sockaddr_in& server)> onSleepAcknowledged;
  };

  struct Options {
    std::string uid;
    std::optional<Mac> mac;  // reported to the servers instead of the network card's own address
    bool usesOnlyTcp = false;
    bool requiresAdvanceMode = false;  // use only master servers with the "advance" service
    milliseconds networkCheckTimeout{10000};
  };

  Login(std::shared_ptr<Endpoint> endpoint, const Options& options, Callbacks callbacks);

  const std::string& uid() const { return uid_; }
  uint32_t loginInfoFlags() const { return info_; }
  int unansweredLoginCount() const { return unansweredLoginCount_; }
  int state() const { return state_; }
  int error() const { return error_; }  // a UIDL_ER_ code if the log-in has failed, otherwise 0
  // Returns whether the log-in has failed, or has ended because the device sleeps.
  bool hasEnded() const;

  // Returns whether a message comes from one of the device's servers, either over the TCP
  // connection to a server or from any port of a server's host.
  bool IsServer(const Peer& peer) const;
  // Sends a log-in to an additional port of this server. This shows the server whether the router
  // uses a different public port for each destination, which matters for hole punching.
  void SendLoginToAdditionalPort(const sockaddr_in& server);
  // Notifies the servers that the device goes to sleep, and ends the log-in. Calls onAsleep with
  // the servers that have confirmed, when all have confirmed or after the timeout. The
  // notifications contain the number "serial".
  using OnAsleep = std::function<void(const std::vector<sockaddr_in>& servers)>;
  void GoToSleep(uint32_t serial, milliseconds timeout, OnAsleep onAsleep);
  void ReportErrorToServers(int code, std::string_view errorName, std::string_view data);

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

  // Call these functions with mutex_ locked. They add callbacks to pendingCallbacks_, which
  // RunPendingCallbacks then runs without the lock.
  void AddServersFromMasterAnswer(const Message& message);
  void OnLoginAnswer(const Message& message, Server* server, const Peer& from);
  void OnLoginAcknowledged();
  bool MustLogInNow();
  bool MustReportRouterType() const;
  void EnterStep(Step step);
  // Does the work of the current step. Returns how long to wait until the next call.
  milliseconds RunCurrentStep(Clock::time_point now);
  milliseconds AnnounceSleep(Clock::time_point now);
  void StartNetworkCheck();
  milliseconds LogIn(Clock::time_point now);
  void RefreshServerList(Clock::time_point now);
  void ChangeLocalPort();
  Message MakeLoginMessage(uint32_t serial) const;
  void SendLogin(const Message& login);
  void EndLoginWithError(int error);
  void SetState(int state, int error = 0);
  void SetLoginInfoFlags(uint32_t flags, bool isOn);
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
  std::atomic<int> unansweredLoginCount_ = 0;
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
  bool lacksServers_ = false;  // a master server has answered without any servers for this device
  std::optional<NetworkCheck> network_;
  std::optional<ServerLink> tcp_;
  uint32_t serial_ = 0;
  std::chrono::seconds loginPeriod_;         // time between two log-ins while servers answer
  std::chrono::seconds announcedPeriod_{1};  // how soon the servers expect the next log-in
  int portChanges_ = 0;                      // the highest Server::portChanges
  bool hasChangedPort_ = false;
  bool hasReportedPortChanges_ = false;
  uint32_t extraPortCount_ = 0;
  milliseconds sleepTimeout_{0};
  OnAsleep onAsleep_;
  std::vector<sockaddr_in> sleepAcknowledgedBy_;  // servers that know that the device sleeps
};

}  // namespace uidl
