#include "uidl/device/login.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netpacket/packet.h>

#include <algorithm>
#include <utility>

#include "uidl_device.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr seconds kMasterTimeout{5};
constexpr seconds kHelloTimeout{5};
constexpr seconds kFirstPeriod{1};  // the time between log-ins until a server answers
constexpr seconds kDoubtPeriod{10};
constexpr seconds kUsualPeriod{25};
constexpr seconds kShortestPeriod{5};
// After this many unanswered log-ins, the device counts as offline.
constexpr int kMaxUnanswered = 6;
// After this many unanswered log-ins, the device tries another local port.
constexpr int kUnansweredUntilNewPort = 150;
constexpr seconds kKeepAlivePeriod{5};
constexpr std::chrono::hours kRefreshPeriod{24};
constexpr seconds kRefreshRetryPeriod{20};
constexpr milliseconds kSleepPeriod{200};

constexpr size_t kMostServers = 32;
constexpr size_t kSleepFlagAt = 220;

// Returns the hardware address of the first network card that isn't the loopback interface.
Login::Mac FindMacAddress() {
  Login::Mac mac{};
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return mac;
  for (const ifaddrs* one = interfaces; one; one = one->ifa_next) {
    if (!one->ifa_addr || one->ifa_addr->sa_family != AF_PACKET) continue;
    const auto& card = *reinterpret_cast<const sockaddr_ll*>(one->ifa_addr);
    if (one->ifa_flags & IFF_LOOPBACK || card.sll_halen != mac.size()) continue;
    std::copy_n(card.sll_addr, mac.size(), mac.begin());
    break;
  }
  freeifaddrs(interfaces);
  return mac;
}

}  // namespace

Login::Login(std::shared_ptr<Endpoint> endpoint, const Options& options, Callbacks callbacks)
    : endpoint_(std::move(endpoint)),
      uid_(options.uid),
      mac_(options.mac ? *options.mac : FindMacAddress()),
      usesOnlyTcp_(options.usesOnlyTcp),
      requiresAdvanceMode_(options.requiresAdvanceMode),
      networkCheckTimeout_(options.networkCheckTimeout),
      masters_(ResolveMasterServers(endpoint_)),
      callbacks_(std::move(callbacks)),
      loginPeriod_(kUsualPeriod) {
  SetLoginInfoFlags(UIDL_LOGIN_INFO_SOCKETS, true);
  SetState(UIDL_LOGIN_HAS_SOCKETS);
}

bool Login::hasEnded() const {
  const std::lock_guard lock(mutex_);
  return step_ == Step::kEnded;
}

void Login::ReportErrorToServers(int code, std::string_view errorName, std::string_view data) {
  const std::lock_guard lock(mutex_);
  const Message report = MakeErrorReport(kFromDeviceToServer, uid_, code, errorName, data);
  if (tcp_) tcp_->Send(report);
  for (const Server& server : servers_) endpoint_->Send(report, server.address);
}

bool Login::AcceptsMessage(const Message& message) const {
  switch (message.command()) {
    case MSG_HELLO_R:
    case MSG_HELLO_R_BLOCKED:
    case MSG_DIAG_HELLO_R:
    case MSG_DIAG_HELLO_R_BLOCKED:
    case MSG_DEV_LOGIN_BLOCKED:
      return true;
    case MSG_QUERY_DEVICE2_R:
    case MSG_QUERY_DEVICE4_R:
    case MSG_QUERY_DEVICE5_R:
    case MSG_QUERY_DEVICE2_BLOCKED:
    case MSG_QUERY_DEVICE4_BLOCKED:
    case MSG_QUERY_DEVICE5_BLOCKED:
    case MSG_DEVICE_DENIED:
    case MSG_DEV_LOGIN_R:
    case MSG_DEV_LOGIN1_R:
    case MSG_DEV_LOGIN_SLEEP_ON:
    case MSG_DEV_LOGIN_SLEEP_OFF:
      return message.Text(16, kUidLength) == uid_;
    default:
      return false;
  }
}

void Login::OnMessage(const Message& message, const Peer& from) {
  std::unique_lock lock(mutex_);
  const auto isIt = [&](const sockaddr_in& master) { return IsSameAddress(master, from.address); };
  Server* server = FindServer(from.address);
  const bool isFromMaster =
      step_ != Step::kFindMasters && std::ranges::any_of(masters_->addresses(), isIt);
  // Messages from additional UDP ports also have a transport, and any host can send them. Therefore
  // check that the transport is the TCP connection to a server.
  const bool isFromLink = from.transport && tcp_ && tcp_->IsCurrentLink(*from.transport);
  if (step_ == Step::kEnded || (!server && !isFromMaster && !isFromLink)) return;
  switch (message.command()) {
    case MSG_DEVICE_DENIED:
    case MSG_QUERY_DEVICE2_R:
    case MSG_QUERY_DEVICE4_R:
    case MSG_QUERY_DEVICE5_R:
      AddServersFromMasterAnswer(message);
      break;
    case MSG_QUERY_DEVICE2_BLOCKED:
    case MSG_QUERY_DEVICE4_BLOCKED:
    case MSG_QUERY_DEVICE5_BLOCKED:
    case MSG_DEV_LOGIN_BLOCKED:
      if (!from.transport) endpoint_->publicAddresses().SetDatagramsBlocked();
      break;
    case MSG_HELLO_R_BLOCKED:
    case MSG_DIAG_HELLO_R_BLOCKED:
      if (!from.transport) endpoint_->publicAddresses().SetDatagramsBlocked();
      if (step_ == Step::kGreetServers) EnterStep(Step::kLogIn);
      break;
    case MSG_HELLO_R:
    case MSG_DIAG_HELLO_R:
      endpoint_->publicAddresses().AddAddress(message.Address(16));
      if (step_ == Step::kGreetServers) EnterStep(Step::kLogIn);
      break;
    case MSG_DEV_LOGIN_R:
      OnLoginAcknowledged();
      break;
    case MSG_DEV_LOGIN1_R:
      OnLoginAnswer(message, server, from);
      break;
    case MSG_DEV_LOGIN_SLEEP_ON:
      SetLoginInfoFlags(UIDL_LOGIN_INFO_ASLEEP, true);
      SetState(UIDL_LOGIN_ASLEEP);
      break;
    case MSG_DEV_LOGIN_SLEEP_OFF:
      SetLoginInfoFlags(UIDL_LOGIN_INFO_ASLEEP, false);
      SetState(UIDL_LOGIN_ACKNOWLEDGED);
      break;
    default:
      break;
  }
  if (step_ == Step::kLogIn && MustReportRouterType())
    endpoint_->ScheduleHandler(*this, Clock::now());
  RunPendingCallbacks(lock);
}

void Login::AddServersFromMasterAnswer(const Message& message) {
  const ServerListResult named =
      StoreListedServers(*endpoint_, uid_, message, requiresAdvanceMode_);
  endpoint_->publicAddresses().AddAddress(named.publicAddress);
  if (!named.addresses.empty() && std::exchange(mustReplaceServers_, false)) {
    servers_.clear();
    nextRefresh_ += kRefreshPeriod;
  }
  for (const sockaddr_in& address : named.addresses) {
    if (servers_.size() < kMostServers && !FindServer(address)) servers_.push_back({address});
  }
  if (step_ != Step::kQueryMasters) return;
  if (named.error == UIDL_ER_DEVICE_DENIED) return EndLoginWithError(named.error);
  if (servers_.empty()) {
    lacksServers_ = true;  // not an error yet: another master may know the servers
  } else {
    EnterStep(Step::kGreetServers);
  }
}

// Handles the answer to a log-in. Fields of the message, by byte offset:
//    36  address of this device as the server sees it
//   220  bit 0 is set if the server confirms that the device goes to sleep
void Login::OnLoginAnswer(const Message& message, Server* server, const Peer& from) {
  if (message.size() > kSleepFlagAt && message.Byte(kSleepFlagAt) & 1) {
    if (!server && !from.transport) return;
    const auto isIt = [&](const sockaddr_in& other) { return IsSameAddress(from.address, other); };
    if (std::ranges::any_of(sleepAcknowledgedBy_, isIt)) return;
    sleepAcknowledgedBy_.push_back(from.address);
    if (!callbacks_.onSleepAcknowledged) return;
    pendingCallbacks_.push_back(
        [this, address = from.address] { callbacks_.onSleepAcknowledged(address); });
    return;
  }
  if (server) {
    const sockaddr_in seen = message.Address(36);
    const sockaddr_in before = std::exchange(server->publicAddress, seen);
    const bool isSameHost = before.sin_addr.s_addr == seen.sin_addr.s_addr;
    if (before.sin_port != 0 && !isSameHost)
      endpoint_->publicAddresses().ClearIfNetworkChanged(seen);
    endpoint_->publicAddresses().AddAddress(seen);
    // If the router has changed the device's public port since the last log-in, log in more often.
    // Frequent packets make the router keep the port.
    const bool hasNewPort = before.sin_port != 0 && isSameHost && before.sin_port != seen.sin_port;
    if (hasNewPort && ++server->portChanges > portChanges_) {
      portChanges_ = server->portChanges;
      loginPeriod_ = std::max(loginPeriod_ - kShortestPeriod, kShortestPeriod);
    }
  }
  OnLoginAcknowledged();
}

void Login::OnLoginAcknowledged() {
  const bool wasWaiting =
      unansweredLoginCount_.exchange(0) > 1 || !(info_ & UIDL_LOGIN_INFO_ACKNOWLEDGED);
  if (wasWaiting && step_ == Step::kLogIn) {
    // The last log-in told the servers to expect the next one soon. Now that a server has answered,
    // log in again to announce the usual, longer pause.
    nextStep_ = Clock::now();
    endpoint_->ScheduleHandler(*this, nextStep_);
  }
  SetLoginInfoFlags(UIDL_LOGIN_INFO_ACKNOWLEDGED, true);
  SetState(UIDL_LOGIN_ACKNOWLEDGED);
}

Clock::time_point Login::RunDueTasks(Clock::time_point now) {
  std::unique_lock lock(mutex_);
  if (step_ == Step::kLogIn && MustLogInNow()) nextStep_ = now;
  if (now >= nextStep_) nextStep_ = now + RunCurrentStep(now);
  const auto next = step_ == Step::kLogIn ? std::min(nextStep_, nextKeepAlive_) : nextStep_;
  if (step_ == Step::kLogIn && now >= nextKeepAlive_) {
    // This datagram isn't a real message. It only makes the router keep the port open.
    nextKeepAlive_ = now + kKeepAlivePeriod;
    for (const Server& server : servers_) endpoint_->SendRaw("\xCC\xAA\xAB\xAB", server.address);
  }
  const bool isOver = step_ == Step::kEnded;
  RunPendingCallbacks(lock);
  return isOver ? Clock::time_point::max() : std::max(next, now + milliseconds(1));
}

// Must not lock mutex_, which is already locked when LogIn replaces the socket.
void Login::OnNewSocket() {
  hasNewSocket_ = true;
  endpoint_->ScheduleHandler(*this, Clock::now());
}

// Returns whether to log in immediately, for example because the device has a new port.
bool Login::MustLogInNow() {
  return hasNewSocket_.exchange(false) || (tcp_ && tcp_->HasNewLinkSinceLastCall()) ||
         MustReportRouterType();
}

// Returns whether the servers must still learn that the router uses a different public port for
// each destination.
bool Login::MustReportRouterType() const {
  return !hasReportedPortChanges_ && endpoint_->publicAddresses().routerType() == kChangesPort;
}

void Login::EnterStep(Step step) {
  step_ = step;
  stepStart_ = Clock::now();
  if (step == Step::kLogIn) {
    SetLoginInfoFlags(UIDL_LOGIN_INFO_RUNS, true);
    SetState(UIDL_LOGIN_SERVER_REACHED);
    nextRefresh_ = stepStart_ + kRefreshPeriod;
  }
  nextStep_ = stepStart_ + RunCurrentStep(stepStart_);
  endpoint_->ScheduleHandler(*this, nextStep_);
}

milliseconds Login::RunCurrentStep(Clock::time_point now) {
  const auto elapsed = now - stepStart_;
  switch (step_) {
    case Step::kFindMasters:
      if (!masters_->areAddressesReady()) return milliseconds(50);
      if (masters_->addresses().empty()) {
        if (!network_) StartNetworkCheck();
        if (network_->isRunning()) return milliseconds(50);
        EndLoginWithError(network_->state() == NetworkCheck::kUnreachable ? UIDL_ER_NO_NETWORK
                                                                          : UIDL_ER_NO_MASTERS);
        break;
      }
      if (usesOnlyTcp_) {
        EnterStep(Step::kConnectOverTcp);
        break;
      }
      step_ = Step::kQueryMasters;
      stepStart_ = now;
      [[fallthrough]];
    case Step::kQueryMasters:
      if (now - stepStart_ >= kMasterTimeout) {
        if (lacksServers_) {
          EndLoginWithError(UIDL_ER_NO_SERVER_LIST);
        } else {
          EnterStep(Step::kConnectOverTcp);
        }
        break;
      }
      for (const sockaddr_in& master : masters_->addresses()) {
        endpoint_->Send(MakeDeviceQuery(uid_, true), master);
      }
      return milliseconds(500);
    case Step::kGreetServers:
      if (elapsed >= kHelloTimeout) {
        EndLoginWithError(UIDL_ER_NO_HELLO);
        break;
      }
      for (const Server& server : servers_)
        endpoint_->Send(MakePublicAddressQuery(), server.address);
      return seconds(1);
    case Step::kConnectOverTcp:
      if (!tcp_) {
        tcp_.emplace(endpoint_, *this, masters_, uid_, requiresAdvanceMode_);
        StartNetworkCheck();
      }
      if (tcp_->HasNewLinkSinceLastCall()) {
        endpoint_->publicAddresses().SetRouterType(kOnlyTcp);
        EnterStep(Step::kLogIn);
      } else if (tcp_->failureCode() != 0) {
        const bool hasNetwork = network_->state() != NetworkCheck::kUnreachable;
        EndLoginWithError(hasNetwork ? tcp_->failureCode() : static_cast<int>(UIDL_ER_NO_NETWORK));
      } else {
        return milliseconds(100);
      }
      break;
    case Step::kLogIn:
      return LogIn(now);
    case Step::kGoToSleep:
      return AnnounceSleep(now);
    case Step::kEnded:
      break;
  }
  return std::max<milliseconds>(std::chrono::ceil<milliseconds>(nextStep_ - now), milliseconds(1));
}

void Login::StartNetworkCheck() {
  network_.emplace(endpoint_->options().networkCheckHosts, endpoint_->options().networkCheckPort,
                   networkCheckTimeout_);
}

milliseconds Login::LogIn(Clock::time_point now) {
  RefreshServerList(now);
  const int unanswered = unansweredLoginCount_;
  const bool wasAcknowledged = info_ & UIDL_LOGIN_INFO_ACKNOWLEDGED;
  if (unanswered == kMaxUnanswered) {
    SetLoginInfoFlags(UIDL_LOGIN_INFO_ACKNOWLEDGED, false);
    SetState(UIDL_LOGIN_LOST);
  }
  if (unanswered == 0 && wasAcknowledged) {
    announcedPeriod_ = loginPeriod_;
  } else if (wasAcknowledged && unanswered < kMaxUnanswered) {
    announcedPeriod_ = std::min(loginPeriod_, kDoubtPeriod);
  } else {
    announcedPeriod_ = kFirstPeriod;
  }
  if (unanswered < kUnansweredUntilNewPort) hasChangedPort_ = false;
  if (unanswered >= kUnansweredUntilNewPort && !hasChangedPort_) ChangeLocalPort();
  ++unansweredLoginCount_;
  hasReportedPortChanges_ = endpoint_->publicAddresses().routerType() == kChangesPort;
  SendLogin(MakeLoginMessage(serial_++));
  return announcedPeriod_;
}

// Once a day, asks the master servers for the device's servers, because these may have changed.
void Login::RefreshServerList(Clock::time_point now) {
  if (now < nextRefresh_) return;
  mustReplaceServers_ = true;
  nextRefresh_ = now + kRefreshRetryPeriod;
  for (const sockaddr_in& master : masters_->addresses()) {
    endpoint_->Send(MakeDeviceQuery(uid_, true), master);
  }
}

// Switches to another local port, because the network may block the current one. Does nothing if
// the application has chosen the port, or if the port is still needed for sessions.
void Login::ChangeLocalPort() {
  const bool isBound = endpoint_->options().port != 0 || tcp_ || endpoint_->HasSessions();
  if (!isBound) hasChangedPort_ = endpoint_->ReopenSocket(0);
}

// Makes a log-in message. Its fields, by byte offset:
//    16  uid of the device
//    36  local address of the device
//    52  u32 type of the device's router
//    56  u32 version of this library
//    60  eight public addresses
//   188  a u32 for each public address: 1 if its port has changed
//   220  u8: 1 if the device goes to sleep
//   236  u32 serial number of the log-in
//   240  u16 id of this process
//   242  u16 seconds until the next log-in
//   244  u16: 1 if a hardware address follows
//   246  hardware address
Message Login::MakeLoginMessage(uint32_t serial) const {
  Message login(MSG_DEV_LOGIN1, kFromDeviceToServer, 288);
  login.SetText(16, uid_);
  if (const auto localAddresses = endpoint_->LocalAddresses(); !localAddresses.empty()) {
    login.SetAddress(36, localAddresses.front());
    login.SetByte(37, 0);  // the servers expect this address without its address family
  }
  login.SetNumber32(52, endpoint_->publicAddresses().routerType());
  login.SetNumber32(56, kLibraryVersion);
  endpoint_->publicAddresses().WriteAddressesTo(login, 60, 188);
  if (step_ == Step::kGoToSleep) login.SetByte(kSleepFlagAt, 1);
  login.SetNumber32(236, serial);
  login.SetNumber16(240, RandomProcessId());
  login.SetNumber16(242, announcedPeriod_.count());
  if (mac_ != Mac{}) {
    login.SetNumber16(244, 1);
    for (size_t i = 0; i < mac_.size(); ++i) login.SetByte(246 + i, mac_[i]);
  }
  return login;
}

void Login::SendLogin(const Message& login) {
  const auto report = [&](const sockaddr_in& server) {
    if (!callbacks_.onLoginSent || step_ == Step::kGoToSleep) return;
    pendingCallbacks_.push_back([this, login, server, isOverTcp = tcp_.has_value()] {
      callbacks_.onLoginSent(login, server, isOverTcp);
    });
  };
  if (tcp_) {
    report({});
    tcp_->Send(login);
    return;
  }
  for (const Server& server : servers_) {
    report(server.address);
    endpoint_->Send(login, server.address);
  }
}

bool Login::IsServer(const Peer& peer) const {
  const std::lock_guard lock(mutex_);
  if (peer.transport && tcp_ && tcp_->IsCurrentLink(*peer.transport)) return true;
  return std::ranges::any_of(servers_, [&](const Server& server) {
    return server.address.sin_addr.s_addr == peer.address.sin_addr.s_addr;
  });
}

void Login::SendLoginToAdditionalPort(const sockaddr_in& from) {
  const std::lock_guard lock(mutex_);
  if (step_ != Step::kLogIn) return;
  const Server* server = FindServer(from);
  endpoint_->Send(
      MakeLoginMessage(serial_++),
      GetRouterTestAddress(from, server ? ntohs(server->address.sin_port) : 0, extraPortCount_++));
}

void Login::GoToSleep(uint32_t serial, milliseconds timeout, OnAsleep onAsleep) {
  const std::lock_guard lock(mutex_);
  serial_ = serial;
  sleepTimeout_ = timeout;
  onAsleep_ = std::move(onAsleep);
  sleepAcknowledgedBy_.clear();
  // UIDL_Device_Login may still be waiting for the log-in, which ends here. Make it return an
  // error.
  if (state_ < UIDL_LOGIN_SERVER_REACHED) SetState(UIDL_LOGIN_FAILED, UIDL_ER_STOPPED);
  EnterStep(Step::kGoToSleep);
}

milliseconds Login::AnnounceSleep(Clock::time_point now) {
  const size_t reached = tcp_ ? 1 : servers_.size();
  const bool haveAllAcknowledged = reached > 0 && sleepAcknowledgedBy_.size() >= reached;
  if (!haveAllAcknowledged && now - stepStart_ < sleepTimeout_) {
    SendLogin(MakeLoginMessage(serial_));
    return kSleepPeriod;
  }
  step_ = Step::kEnded;
  pendingCallbacks_.push_back(
      [onAsleep = std::exchange(onAsleep_, nullptr),
       servers = std::exchange(sleepAcknowledgedBy_, {})] { onAsleep(servers); });
  return kSleepPeriod;
}

void Login::EndLoginWithError(int error) {
  step_ = Step::kEnded;
  SetState(UIDL_LOGIN_FAILED, error);
}

void Login::SetState(int state, int error) {
  error_ = error;
  if (state_.exchange(state) == state || !callbacks_.onState) return;
  pendingCallbacks_.push_back([this, state, error] { callbacks_.onState(state, error); });
}

void Login::SetLoginInfoFlags(uint32_t flags, bool isOn) {
  const uint32_t before = info_;
  const uint32_t after = isOn ? before | flags : before & ~flags;
  info_ = after;
  constexpr uint32_t kFromServers = UIDL_LOGIN_INFO_ACKNOWLEDGED | UIDL_LOGIN_INFO_ASLEEP;
  if (((before ^ after) & kFromServers) == 0 || !callbacks_.onInfo) return;
  pendingCallbacks_.push_back([this, after] { callbacks_.onInfo(after); });
}

Login::Server* Login::FindServer(const sockaddr_in& address) {
  const auto isIt = [&](const Server& server) { return IsSameAddress(server.address, address); };
  const auto found = std::ranges::find_if(servers_, isIt);
  return found == servers_.end() ? nullptr : &*found;
}

void Login::RunPendingCallbacks(std::unique_lock<std::mutex>& lock) {
  const auto callbacks = std::exchange(pendingCallbacks_, {});
  lock.unlock();
  for (const auto& callback : callbacks) callback();
}

}  // namespace uidl
