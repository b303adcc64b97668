#include "uidl/connect/connect_attempt.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "base/text_format.h"
#include "uidl.h"

namespace uidl {
namespace {

using std::chrono::seconds;

// How long to try only direct routes and UDP relays. During this time, server errors don't end the
// attempt.
constexpr milliseconds kDirectRouteHeadStart{1500};
// If the device is known to be online, UDP relays are tried for this long before a TCP relay is
// tried.
constexpr seconds kRelayHeadStart{5};
constexpr milliseconds kSearchInterval{100};
constexpr int kMaxRepeatDelayMs = 50;  // the longest delay before a search message is sent again
constexpr seconds kNetworkCheckTimeout{10};
// How often to check whether the caller wants to stop.
constexpr milliseconds kStopCheckInterval{10};

}  // namespace

std::string NormalizeUid(const std::string& text) {
  const std::string uid = text.substr(0, kUidLength);
  const auto isSound = [](unsigned char c) { return c < 0x80 && std::isalnum(c); };
  if (uid.size() < kUidLength || !std::ranges::all_of(uid, isSound)) return {};
  return base::UpperCase(uid);
}

std::shared_ptr<ConnectAttempt> ConnectAttempt::Start(const std::shared_ptr<Endpoint>& endpoint,
                                                      const Options& options,
                                                      std::shared_ptr<void> sessionSlot,
                                                      ResultCallback callback) {
  const std::shared_ptr<ConnectAttempt> attempt(
      new ConnectAttempt(endpoint, options, std::move(sessionSlot), std::move(callback)));
  endpoint->AddHandler(attempt);
  return attempt;
}

ConnectAttempt::ConnectAttempt(const std::shared_ptr<Endpoint>& endpoint, const Options& options,
                               std::shared_ptr<void> sessionSlot, ResultCallback callback)
    : endpoint_(endpoint),
      options_(options),
      masters_(ResolveMasterServers(endpoint)),
      link_(Link::Create(
          endpoint, Role::kClient, options.uid, Link::MakeRandomId(),
          {.timeout = options.timeouts.session,
           .usesLan = options.timeouts.lan != milliseconds(0),
           .countsPrivateAddressesAsP2p = options.connectOptions.countsPrivateAddressesAsP2p,
           .sendsProbes = options.connectOptions.sendsProbes},
          std::move(sessionSlot))),
      callback_(callback ? std::move(callback) : [](int) {}),
      portSearch_(endpoint),
      lanSearch_(endpoint, link_, options.onlyChecksPresence),
      rendezvous_(
          endpoint, link_, masters_,
          Rendezvous::Options{options.timeouts, options.connectOptions, options.onlyChecksPresence},
          portSearch_, *lanSearch_) {
  link_->SetConnectHandler(*this);
}

void ConnectAttempt::Close() {
  endpoint_->RemoveHandler(*this);
  link_->Close();
  {
    const std::lock_guard lock(mutex_);
    if (result_ == kUndecided) result_ = UIDL_ER_STOPPED;
  }
  finished_.notify_all();
}

void ConnectAttempt::Stop() {
  isStopped_ = true;
  endpoint_->ScheduleHandler(*this, Clock::now());
}

int ConnectAttempt::WaitForResult(const std::atomic<bool>& stop) {
  std::unique_lock lock(mutex_);
  while (!finished_.wait_for(lock, kStopCheckInterval, [&] { return result_ != kUndecided; })) {
    if (stop && !isStopped_) Stop();
  }
  return result_;
}

void ConnectAttempt::ReportErrorToServers(int code, std::string_view errorName,
                                          std::string_view data) {
  const Message report = MakeErrorReport(kToServer, link_->uid(), code, errorName, data);
  if (!link_->SendToTcpRelay(report)) rendezvous_->SendToServers(report);
}

Clock::time_point ConnectAttempt::RunDueTasks(Clock::time_point now) {
  if (!callback_) return Clock::time_point::max();
  const int result = DecideConnectResult(GatherFindings(now));
  if (result != kUndecided) {
    FinishAttempt(result);
    return Clock::time_point::max();
  }
  StartFallbackRoutes(now);
  const bool searches = now < start_ + options_.timeouts.lan;
  if (now >= nextSearchTime_) {
    nextSearchTime_ = now + kSearchInterval;
    searchRepeatTime_ = now + milliseconds(1 + base::RandomNumber() % kMaxRepeatDelayMs);
    if (searches) lanSearch_->SendLanSearch();
  } else if (now >= searchRepeatTime_) {
    searchRepeatTime_ = Clock::time_point::max();
    if (searches) lanSearch_->SendLanSearch();
  }
  return std::min(nextSearchTime_, searchRepeatTime_);
}

ConnectFindings ConnectAttempt::GatherFindings(Clock::time_point now) const {
  const ConnectTimeouts& timeouts = options_.timeouts;
  const auto elapsed = now - start_;
  const bool isHeadStartOver = elapsed >= kDirectRouteHeadStart;
  const bool hasTcpFailed = !CanQueryMasterServers() || (tcpRelay_ && tcpRelay_->hasFailed());
  const bool hasUdpFailed = options_.connectOptions.usesOnlyTcpRelays
                                ? masters_->areAddressesReady()
                                : isHeadStartOver && rendezvous_->hasTimedOut();
  const int noRouteError = GetErrorForMissingRoute();
  return {
      .isStopped = isStopped_,
      .sessionStatus = link_->status(),
      .onlyChecksPresence = options_.onlyChecksPresence,
      .isDeviceOnline = lanSearch_->hasFoundDevice() || rendezvous_->isDeviceOnline() ||
                        (tcpRelay_ && tcpRelay_->isDeviceOnline()),
      .refusalReason = link_->refusalReason(),
      .hasTimedOut = timeouts.total != milliseconds(0) && elapsed >= timeouts.total,
      .timeoutResult = options_.timeoutResult != 0 ? options_.timeoutResult : noRouteError,
      .isHeadStartOver = isHeadStartOver,
      .tcpFailure = tcpRelay_ ? tcpRelay_->failureCode() : 0,
      .isDeniedOverTcp = tcpRelay_ && tcpRelay_->HaveMasterServersRefusedDevice(),
      .hasServers = rendezvous_->KnowsDeviceServers(),
      .udpFailure = rendezvous_->failureCode(),
      .haveAllRoutesFailed = elapsed >= timeouts.lan && hasTcpFailed && hasUdpFailed,
      .noRouteError = noRouteError,
  };
}

bool ConnectAttempt::CanQueryMasterServers() const {
  return masters_->areAddressesReady() && !masters_->addresses().empty();
}

void ConnectAttempt::StartFallbackRoutes(Clock::time_point now) {
  const ConnectOptions& connectOptions = options_.connectOptions;
  if (!connectOptions.usesOnlyTcpRelays) {
    if (now - start_ < kDirectRouteHeadStart) return;
    if (!networkCheck_ && rendezvous_->GetErrorForMissingRoute() == UIDL_ER_SERVERS_SILENT) {
      networkCheck_.emplace(endpoint_->options().networkCheckHosts,
                            endpoint_->options().networkCheckPort, kNetworkCheckTimeout);
    }
    if (rendezvous_->isDeviceOnline() && !rendezvous_->HasWaitedForRelays(kRelayHeadStart)) return;
  }
  if (tcpRelay_ || !CanQueryMasterServers()) return;
  tcpRelay_.emplace(
      endpoint_, masters_, link_,
      TcpRelayOptions{.timeout = options_.timeouts.relay,
                      .onlyChecksPresence = options_.onlyChecksPresence,
                      .wakesDevices = connectOptions.wakesDevices && !options_.onlyChecksPresence,
                      .requiresAdvanceMode = connectOptions.requiresAdvanceMode});
}

int ConnectAttempt::GetErrorForMissingRoute() const {
  const int tcpReason =
      tcpRelay_ ? tcpRelay_->GetErrorForMissingRoute() : UIDL_ER_TCP_MASTERS_SILENT;
  if (tcpRelay_ && (options_.connectOptions.usesOnlyTcpRelays || tcpRelay_->isDeviceOnline()))
    return tcpReason;
  const int udpReason = rendezvous_->GetErrorForMissingRoute();
  if (udpReason != UIDL_ER_SERVERS_SILENT) return udpReason;
  // No server has answered over UDP. If a server has answered over TCP, its error explains more.
  if (tcpReason != UIDL_ER_TCP_MASTERS_SILENT) return tcpReason;
  switch (networkCheck_ ? networkCheck_->state() : NetworkCheck::kUndecided) {
    case NetworkCheck::kReachable:
      return UIDL_ER_MASTERS_SILENT;
    case NetworkCheck::kUnreachable:
      return UIDL_ER_NO_NETWORK;
    case NetworkCheck::kUndecided:
      break;
  }
  return udpReason;
}

void ConnectAttempt::FinishAttempt(int result) {
  const bool isOver = result != 0 || options_.onlyChecksPresence;
  const Message report = rendezvous_->SendResultReport(result);
  if (tcpRelay_ && !options_.onlyChecksPresence) tcpRelay_->SendResultReport(report);
  if (tcpRelay_ && (isOver || !tcpRelay_->IsUsedBy(*link_))) tcpRelay_->CloseConnections();
  const ResultCallback callback = std::exchange(callback_, nullptr);
  {
    const std::lock_guard lock(mutex_);
    result_ = result;
  }
  finished_.notify_all();
  callback(result);
}

ConnectResult Connect(const std::string& uidText, const ConnectTimeouts& timeouts,
                      const std::atomic<bool>& stop) {
  const std::string uid = NormalizeUid(uidText);
  if (uid.empty()) return {UIDL_ER_INVALID_UID, nullptr};
  const std::shared_ptr<Endpoint> endpoint = Endpoint::GetShared();
  if (!endpoint) return {UIDL_ER_NO_SOCKET, nullptr};
  std::shared_ptr<void> slot = endpoint->ReserveSessionSlot();
  if (!slot) return {UIDL_ER_NO_FREE_SESSION, nullptr};
  const auto attempt = ConnectAttempt::Start(endpoint, {uid, timeouts, {}}, std::move(slot));
  const std::shared_ptr<Session> session(attempt->link().get(),
                                         [attempt](Session*) { attempt->Close(); });
  const int result = attempt->WaitForResult(stop);
  return {result, result == 0 ? session : nullptr};
}

}  // namespace uidl
