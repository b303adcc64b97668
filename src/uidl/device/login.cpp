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

constexpr seconds kMasterLimit{5};
constexpr seconds kGreetingLimit{5};
constexpr seconds kFirstPeriod{1};  // between log-ins until a server answers
constexpr seconds kDoubtPeriod{10};
constexpr seconds kUsualPeriod{25};
constexpr seconds kShortestPeriod{5};
constexpr int kLostAfter = 6;     // unanswered log-ins until the device counts as offline
constexpr int kMovesAfter = 150;  // unanswered log-ins until another port is tried
constexpr seconds kKeepAlivePeriod{5};
constexpr std::chrono::hours kRefreshPeriod{24};
constexpr seconds kRefreshQuestion{20};
constexpr milliseconds kSleepPeriod{200};

constexpr size_t kMostServers = 32;
constexpr size_t kSleepFlagAt = 220;

// Returns the hardware address of the first network card that isn't the loopback interface.
Login::Mac FindMac() {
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

Login::Login(std::shared_ptr<Kit> kit, const Options& options, Reports reports)
    : kit_(std::move(kit)),
      uid_(options.uid),
      mac_(options.mac ? *options.mac : FindMac()),
      usesOnlyTcp_(options.usesOnlyTcp),
      needsAdvance_(options.needsAdvance),
      networkCheck_(options.networkCheck),
      masters_(FindMasters(kit_)),
      reports_(std::move(reports)),
      period_(kUsualPeriod) {
  SetInfo(UIDL_LOGIN_INFO_SOCKETS, true);
  SetState(UIDL_LOGIN_HAS_SOCKETS);
}

bool Login::hasEnded() const {
  const std::lock_guard lock(mutex_);
  return step_ == Step::kOver;
}

void Login::ReportError(int code, std::string_view name, std::string_view data) {
  const std::lock_guard lock(mutex_);
  const Message report = MakeErrorReport(kFromDeviceToServer, uid_, code, name, data);
  if (tcp_) tcp_->Send(report);
  for (const Server& server : servers_) kit_->Send(report, server.address);
}

bool Login::Takes(const Message& message) const {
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
  const auto isIt = [&](const sockaddr_in& master) { return IsSame(master, from.address); };
  Server* server = FindServer(from.address);
  const bool isFromMaster =
      step_ != Step::kFindMasters && std::ranges::any_of(masters_->addresses(), isIt);
  // A message with another carrier can come from any host, through a port
  // that was opened for clients.
  const bool isFromLink = from.carrier && tcp_ && tcp_->Is(*from.carrier);
  if (step_ == Step::kOver || (!server && !isFromMaster && !isFromLink)) return;
  switch (message.command()) {
    case MSG_DEVICE_DENIED:
    case MSG_QUERY_DEVICE2_R:
    case MSG_QUERY_DEVICE4_R:
    case MSG_QUERY_DEVICE5_R:
      OnMaster(message);
      break;
    case MSG_QUERY_DEVICE2_BLOCKED:
    case MSG_QUERY_DEVICE4_BLOCKED:
    case MSG_QUERY_DEVICE5_BLOCKED:
    case MSG_DEV_LOGIN_BLOCKED:
      if (!from.carrier) kit_->outside().SetBlocked();
      break;
    case MSG_HELLO_R_BLOCKED:
    case MSG_DIAG_HELLO_R_BLOCKED:
      if (!from.carrier) kit_->outside().SetBlocked();
      if (step_ == Step::kGreetServers) Enter(Step::kLogIn);
      break;
    case MSG_HELLO_R:
    case MSG_DIAG_HELLO_R:
      kit_->outside().Add(message.Address(16));
      if (step_ == Step::kGreetServers) Enter(Step::kLogIn);
      break;
    case MSG_DEV_LOGIN_R:
      SetAcknowledged();
      break;
    case MSG_DEV_LOGIN1_R:
      OnLoginAnswer(message, server, from);
      break;
    case MSG_DEV_LOGIN_SLEEP_ON:
      SetInfo(UIDL_LOGIN_INFO_ASLEEP, true);
      SetState(UIDL_LOGIN_ASLEEP);
      break;
    case MSG_DEV_LOGIN_SLEEP_OFF:
      SetInfo(UIDL_LOGIN_INFO_ASLEEP, false);
      SetState(UIDL_LOGIN_ACKNOWLEDGED);
      break;
    default:
      break;
  }
  if (step_ == Step::kLogIn && HasNewsOfRouter()) kit_->WakeAt(*this, Clock::now());
  CallReports(lock);
}

void Login::OnMaster(const Message& message) {
  const NamedServers named = HearMaster(*kit_, uid_, message, needsAdvance_);
  kit_->outside().Add(named.seen);
  if (!named.addresses.empty() && std::exchange(wantsFreshServers_, false)) {
    servers_.clear();
    nextRefresh_ += kRefreshPeriod;
  }
  for (const sockaddr_in& address : named.addresses) {
    if (servers_.size() < kMostServers && !FindServer(address)) servers_.push_back({address});
  }
  if (step_ != Step::kAskMasters) return;
  if (named.failure == UIDL_ER_DEVICE_DENIED) return Fail(named.failure);
  if (servers_.empty()) {
    lacksServers_ = true;  // another master may still name servers
  } else {
    Enter(Step::kGreetServers);
  }
}

// Handles the answer to a log-in. Fields of the message, by byte offset:
//    36  address of this device as the server sees it
//   220  bit 0 is set if the server knows that the device goes to sleep
void Login::OnLoginAnswer(const Message& message, Server* server, const Peer& from) {
  if (message.size() > kSleepFlagAt && message.Byte(kSleepFlagAt) & 1) {
    if (!server && !from.carrier) return;
    const auto isIt = [&](const sockaddr_in& other) { return IsSame(from.address, other); };
    if (std::ranges::any_of(asleepAt_, isIt)) return;
    asleepAt_.push_back(from.address);
    if (!reports_.onSleepHeard) return;
    toReport_.push_back([this, address = from.address] { reports_.onSleepHeard(address); });
    return;
  }
  if (server) {
    const sockaddr_in seen = message.Address(36);
    const sockaddr_in before = std::exchange(server->seen, seen);
    const bool isSameHost = before.sin_addr.s_addr == seen.sin_addr.s_addr;
    if (before.sin_port != 0 && !isSameHost) kit_->outside().MoveTo(seen);
    kit_->outside().Add(seen);
    // The router has given the device a new port since the last log-in. More frequent
    // log-ins let it keep the port.
    const bool hasNewPort = before.sin_port != 0 && isSameHost && before.sin_port != seen.sin_port;
    if (hasNewPort && ++server->portChanges > portChanges_) {
      portChanges_ = server->portChanges;
      period_ = std::max(period_ - kShortestPeriod, kShortestPeriod);
    }
  }
  SetAcknowledged();
}

void Login::SetAcknowledged() {
  const bool wasWaiting = unanswered_.exchange(0) > 1 || !(info_ & UIDL_LOGIN_INFO_ACKNOWLEDGED);
  if (wasWaiting && step_ == Step::kLogIn) {
    // The first log-ins announce a period of one second. Log in again now to
    // announce the usual period.
    next_ = Clock::now();
    kit_->WakeAt(*this, next_);
  }
  SetInfo(UIDL_LOGIN_INFO_ACKNOWLEDGED, true);
  SetState(UIDL_LOGIN_ACKNOWLEDGED);
}

Clock::time_point Login::OnTime(Clock::time_point now) {
  std::unique_lock lock(mutex_);
  if (step_ == Step::kLogIn && HasNewRoad()) next_ = now;
  if (now >= next_) next_ = now + Work(now);
  const auto next = step_ == Step::kLogIn ? std::min(next_, nextKeepAlive_) : next_;
  if (step_ == Step::kLogIn && now >= nextKeepAlive_) {
    // This datagram isn't a message of the protocol. It only keeps the router's port open.
    nextKeepAlive_ = now + kKeepAlivePeriod;
    for (const Server& server : servers_) kit_->SendRaw("\xCC\xAA\xAB\xAB", server.address);
  }
  const bool isOver = step_ == Step::kOver;
  CallReports(lock);
  return isOver ? Clock::time_point::max() : std::max(next, now + milliseconds(1));
}

// Only sets a flag, because LogIn can cause this call while the mutex is locked.
void Login::OnNewSocket() {
  hasNewSocket_ = true;
  kit_->WakeAt(*this, Clock::now());
}

// Returns whether to log in now: the device has a new port or TCP connection, or has just found
// out the kind of its router.
bool Login::HasNewRoad() {
  return hasNewSocket_.exchange(false) || (tcp_ && tcp_->TakeNewLink()) || HasNewsOfRouter();
}

// Returns whether the servers still have to be told that the router uses another
// port for each destination.
bool Login::HasNewsOfRouter() const {
  return !hasToldOfChanges_ && kit_->outside().router() == kChangesPort;
}

void Login::Enter(Step step) {
  step_ = step;
  stepStart_ = Clock::now();
  if (step == Step::kLogIn) {
    SetInfo(UIDL_LOGIN_INFO_RUNS, true);
    SetState(UIDL_LOGIN_SERVER_REACHED);
    nextRefresh_ = stepStart_ + kRefreshPeriod;
  }
  next_ = stepStart_ + Work(stepStart_);
  kit_->WakeAt(*this, next_);
}

milliseconds Login::Work(Clock::time_point now) {
  const auto elapsed = now - stepStart_;
  switch (step_) {
    case Step::kFindMasters:
      if (!masters_->areKnown()) return milliseconds(50);
      if (masters_->addresses().empty()) {
        if (!network_) CheckNetwork();
        if (network_->isRunning()) return milliseconds(50);
        Fail(network_->state() == NetworkCheck::kUnreachable ? UIDL_ER_NO_NETWORK
                                                             : UIDL_ER_NO_MASTERS);
        break;
      }
      if (usesOnlyTcp_) {
        Enter(Step::kAskOverTcp);
        break;
      }
      step_ = Step::kAskMasters;
      stepStart_ = now;
      [[fallthrough]];
    case Step::kAskMasters:
      if (now - stepStart_ >= kMasterLimit) {
        if (lacksServers_) {
          Fail(UIDL_ER_NO_SERVER_LIST);
        } else {
          Enter(Step::kAskOverTcp);
        }
        break;
      }
      for (const sockaddr_in& master : masters_->addresses()) {
        kit_->Send(MakeDeviceQuery(uid_, true), master);
      }
      return milliseconds(500);
    case Step::kGreetServers:
      if (elapsed >= kGreetingLimit) {
        Fail(UIDL_ER_NO_HELLO);
        break;
      }
      for (const Server& server : servers_) kit_->Send(MakeHello(), server.address);
      return seconds(1);
    case Step::kAskOverTcp:
      if (!tcp_) {
        tcp_.emplace(kit_, *this, masters_, uid_, needsAdvance_);
        CheckNetwork();
      }
      if (tcp_->TakeNewLink()) {
        kit_->outside().SetRouter(kOnlyTcp);
        Enter(Step::kLogIn);
      } else if (tcp_->failure() != 0) {
        const bool hasNetwork = network_->state() != NetworkCheck::kUnreachable;
        Fail(hasNetwork ? tcp_->failure() : static_cast<int>(UIDL_ER_NO_NETWORK));
      } else {
        return milliseconds(100);
      }
      break;
    case Step::kLogIn:
      return LogIn(now);
    case Step::kGoToSleep:
      return GoOnToSleep(now);
    case Step::kOver:
      break;
  }
  return std::max<milliseconds>(std::chrono::ceil<milliseconds>(next_ - now), milliseconds(1));
}

void Login::CheckNetwork() {
  network_.emplace(kit_->options().networkHosts, kit_->options().networkPort, networkCheck_);
}

milliseconds Login::LogIn(Clock::time_point now) {
  RefreshServers(now);
  const int unanswered = unanswered_;
  const bool wasAcknowledged = info_ & UIDL_LOGIN_INFO_ACKNOWLEDGED;
  if (unanswered == kLostAfter) {
    SetInfo(UIDL_LOGIN_INFO_ACKNOWLEDGED, false);
    SetState(UIDL_LOGIN_LOST);
  }
  if (unanswered == 0 && wasAcknowledged) {
    announced_ = period_;
  } else if (wasAcknowledged && unanswered < kLostAfter) {
    announced_ = std::min(period_, kDoubtPeriod);
  } else {
    announced_ = kFirstPeriod;
  }
  if (unanswered < kMovesAfter) hasMoved_ = false;
  if (unanswered >= kMovesAfter && !hasMoved_) MoveToAnotherPort();
  ++unanswered_;
  hasToldOfChanges_ = kit_->outside().router() == kChangesPort;
  SendLogin(MakeLogin(serial_++));
  return announced_;
}

// Asks the masters for the device's servers once a day, since these may change.
void Login::RefreshServers(Clock::time_point now) {
  if (now < nextRefresh_) return;
  wantsFreshServers_ = true;
  nextRefresh_ = now + kRefreshQuestion;
  for (const sockaddr_in& master : masters_->addresses()) {
    kit_->Send(MakeDeviceQuery(uid_, true), master);
  }
}

// Tries another port, since the network may block the current one. Keeps a port that the
// application has chosen or that sessions use.
void Login::MoveToAnotherPort() {
  const bool isBound = kit_->options().port != 0 || tcp_ || kit_->HasSessions();
  if (!isBound) hasMoved_ = kit_->Reopen(0);
}

// Makes a log-in message. Its fields, by byte offset:
//    16  uid of the device
//    36  local address of the device
//    52  u32 kind of the device's router
//    56  u32 version of this library
//    60  eight public addresses
//   188  a u32 for each public address: 1 if its port has changed
//   220  u8: 1 if the device goes to sleep
//   236  u32 serial number of the log-in
//   240  u16 id of this process
//   242  u16 seconds until the next log-in
//   244  u16: 1 if a hardware address follows
//   246  hardware address
Message Login::MakeLogin(uint32_t serial) const {
  Message login(MSG_DEV_LOGIN1, kFromDeviceToServer, 288);
  login.Set(16, uid_);
  if (const auto homes = kit_->LocalAddresses(); !homes.empty()) {
    login.Set(36, homes.front());
    login.SetByte(37, 0);  // the address family isn't sent
  }
  login.Set(52, kit_->outside().router());
  login.Set(56, kKitVersion);
  kit_->outside().Write(login, 60, 188);
  if (step_ == Step::kGoToSleep) login.SetByte(kSleepFlagAt, 1);
  login.Set(236, serial);
  login.Set16(240, ProcessId());
  login.Set16(242, announced_.count());
  if (mac_ != Mac{}) {
    login.Set16(244, 1);
    for (size_t i = 0; i < mac_.size(); ++i) login.SetByte(246 + i, mac_[i]);
  }
  return login;
}

void Login::SendLogin(const Message& login) {
  const auto report = [&](const sockaddr_in& server) {
    if (!reports_.onLogin || step_ == Step::kGoToSleep) return;
    toReport_.push_back([this, login, server, isOverTcp = tcp_.has_value()] {
      reports_.onLogin(login, server, isOverTcp);
    });
  };
  if (tcp_) {
    report({});
    tcp_->Send(login);
    return;
  }
  for (const Server& server : servers_) {
    report(server.address);
    kit_->Send(login, server.address);
  }
}

bool Login::IsServer(const Peer& peer) const {
  const std::lock_guard lock(mutex_);
  if (peer.carrier && tcp_ && tcp_->Is(*peer.carrier)) return true;
  return std::ranges::any_of(servers_, [&](const Server& server) {
    return server.address.sin_addr.s_addr == peer.address.sin_addr.s_addr;
  });
}

void Login::ShowExtraPort(const sockaddr_in& from) {
  const std::lock_guard lock(mutex_);
  if (step_ != Step::kLogIn) return;
  const Server* server = FindServer(from);
  kit_->Send(MakeLogin(serial_++),
             ExtraPort(from, server ? ntohs(server->address.sin_port) : 0, extraPorts_++));
}

void Login::GoToSleep(uint32_t serial, milliseconds limit, OnAsleep onAsleep) {
  const std::lock_guard lock(mutex_);
  serial_ = serial;
  sleepLimit_ = limit;
  onAsleep_ = std::move(onAsleep);
  asleepAt_.clear();
  // The log-in ends here, so a call that still waits for its result gets an error.
  if (state_ < UIDL_LOGIN_SERVER_REACHED) SetState(UIDL_LOGIN_FAILED, UIDL_ER_STOPPED);
  Enter(Step::kGoToSleep);
}

milliseconds Login::GoOnToSleep(Clock::time_point now) {
  const size_t reached = tcp_ ? 1 : servers_.size();
  const bool haveAllHeard = reached > 0 && asleepAt_.size() >= reached;
  if (!haveAllHeard && now - stepStart_ < sleepLimit_) {
    SendLogin(MakeLogin(serial_));
    return kSleepPeriod;
  }
  step_ = Step::kOver;
  toReport_.push_back([onAsleep = std::exchange(onAsleep_, nullptr),
                       servers = std::exchange(asleepAt_, {})] { onAsleep(servers); });
  return kSleepPeriod;
}

void Login::Fail(int error) {
  step_ = Step::kOver;
  SetState(UIDL_LOGIN_FAILED, error);
}

void Login::SetState(int state, int error) {
  error_ = error;
  if (state_.exchange(state) == state || !reports_.onState) return;
  toReport_.push_back([this, state, error] { reports_.onState(state, error); });
}

void Login::SetInfo(uint32_t bits, bool isOn) {
  const uint32_t before = info_;
  const uint32_t after = isOn ? before | bits : before & ~bits;
  info_ = after;
  constexpr uint32_t kFromServers = UIDL_LOGIN_INFO_ACKNOWLEDGED | UIDL_LOGIN_INFO_ASLEEP;
  if (((before ^ after) & kFromServers) == 0 || !reports_.onInfo) return;
  toReport_.push_back([this, after] { reports_.onInfo(after); });
}

Login::Server* Login::FindServer(const sockaddr_in& address) {
  const auto isIt = [&](const Server& server) { return IsSame(server.address, address); };
  const auto found = std::ranges::find_if(servers_, isIt);
  return found == servers_.end() ? nullptr : &*found;
}

void Login::CallReports(std::unique_lock<std::mutex>& lock) {
  const auto reports = std::exchange(toReport_, {});
  lock.unlock();
  for (const auto& report : reports) report();
}

}  // namespace uidl
