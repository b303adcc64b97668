// How a device makes itself known to its servers, so that clients find it from everywhere.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "uidl/connect/masters.h"
#include "uidl/connect/network_check.h"
#include "uidl/device/server_link.h"
#include "uidl/kit.h"

namespace uidl {

// Works for as long as it is a member of the kit. Any thread may call.
class Login final : public Member {
 public:
  using Mac = std::array<uint8_t, 6>;

  // The states are those of uidl_device.h. Called on the kit's thread.
  struct Reports {
    std::function<void(int state, int error)> onState;
    // What the servers have said has changed.
    std::function<void(uint32_t info)> onInfo;
    // A log-in goes out, or a server has heard that the device sleeps.
    std::function<void(const Message& login, const sockaddr_in& server, bool isOverTcp)> onLogin;
    std::function<void(const sockaddr_in& server)> onSleepHeard;
  };

  struct Options {
    std::string uid;
    std::optional<Mac> mac;  // in place of the network card's
    bool usesOnlyTcp = false;
    bool needsAdvance = false;  // masters must say that they offer it
    milliseconds networkCheck{10000};
  };

  Login(std::shared_ptr<Kit> kit, const Options& options, Reports reports);

  const std::string& uid() const { return uid_; }
  uint32_t info() const { return info_; }
  int unanswered() const { return unanswered_; }
  int state() const { return state_; }
  int error() const { return error_; }  // of one that has failed
  // It has failed, or the device sleeps.
  bool hasEnded() const;

  // Whether the peer is on a server's host, on whatever port, or speaks over the connection to one.
  bool IsServer(const Peer& peer) const;
  // A server has told the device of a client: it wants to hear how the router chooses ports.
  void ShowExtraPort(const sockaddr_in& server);
  // In place of log-ins the servers hear that the device goes to sleep. Calls back once all have
  // heard it or the time is over, with those that have, in their order. That ends the log-in.
  using OnAsleep = std::function<void(const std::vector<sockaddr_in>& servers)>;
  void GoToSleep(uint32_t serial, milliseconds limit, OnAsleep onAsleep);
  void ReportError(int code, std::string_view name, std::string_view data);

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;
  void OnNewSocket() override;

 private:
  enum class Step {
    kFindMasters,
    kAskMasters,
    kGreetServers,
    kAskOverTcp,
    kLogIn,
    kGoToSleep,
    kOver
  };
  struct Server {
    sockaddr_in address;
    sockaddr_in seen{};  // this side, from there
    int portChanges = 0;
  };

  // With mutex_ held. What they report is called afterwards.
  void OnMaster(const Message& message);
  void OnLoginAnswer(const Message& message, Server* server, const Peer& from);
  void SetAcknowledged();
  bool HasNewRoad();
  bool HasNewsOfRouter() const;
  void Enter(Step step);
  milliseconds Work(Clock::time_point now);
  milliseconds GoOnToSleep(Clock::time_point now);
  void CheckNetwork();
  milliseconds LogIn(Clock::time_point now);
  void RefreshServers(Clock::time_point now);
  void MoveToAnotherPort();
  Message MakeLogin(uint32_t serial) const;
  void SendLogin(const Message& login);
  void Fail(int error);
  void SetState(int state, int error = 0);
  void SetInfo(uint32_t bits, bool isOn);
  Server* FindServer(const sockaddr_in& address);

  void CallReports(std::unique_lock<std::mutex>& lock);

  const std::shared_ptr<Kit> kit_;
  const std::string uid_;
  const Mac mac_;
  const bool usesOnlyTcp_;
  const bool needsAdvance_;
  const milliseconds networkCheck_;
  const std::shared_ptr<const Masters> masters_;
  const Reports reports_;
  std::atomic<uint32_t> info_ = 0;
  std::atomic<int> unanswered_ = 0;
  std::atomic<int> state_ = 0;
  std::atomic<int> error_ = 0;
  std::atomic<bool> hasNewSocket_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::function<void()>> toReport_;
  Step step_ = Step::kFindMasters;
  Clock::time_point stepStart_ = Clock::now();
  Clock::time_point next_;
  Clock::time_point nextKeepAlive_;
  Clock::time_point nextRefresh_;
  std::vector<Server> servers_;
  bool wantsFreshServers_ = false;
  bool lacksServers_ = false;  // as a master says
  std::optional<NetworkCheck> network_;
  std::optional<ServerLink> tcp_;
  uint32_t serial_ = 0;
  std::chrono::seconds period_;        // between log-ins that are answered
  std::chrono::seconds announced_{1};  // the present one
  int portChanges_ = 0;                // as the server has it that has seen most
  bool hasMoved_ = false;
  bool hasToldOfChanges_ = false;
  uint32_t extraPorts_ = 0;
  milliseconds sleepLimit_{0};
  OnAsleep onAsleep_;
  std::vector<sockaddr_in> asleepAt_;  // servers that know it
};

}  // namespace uidl
