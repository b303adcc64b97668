#include "uidl/connect/rendezvous.h"

#include <algorithm>
#include <utility>

#include "uidl.h"
#include "uidl/link/knocking.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr uint8_t kNewServer = 10;      // protocol versions from which on servers know random ids,
constexpr uint8_t kAddressServer = 11;  // take this side's addresses,
constexpr uint8_t kReportServer = 12;   // and want to hear how connects end
constexpr seconds kRelayTime{60};

}  // namespace

Rendezvous::Rendezvous(std::shared_ptr<Kit> kit, std::shared_ptr<const Masters> masters,
                       PortSearch& ports, LanSearch& lan, std::shared_ptr<Link> link,
                       milliseconds punchingLimit)
    : kit_(std::move(kit)),
      ports_(ports),
      lan_(lan),
      link_(std::move(link)),
      masters_(std::move(masters)),
      punchingLimit_(punchingLimit) {}

void Rendezvous::SetResult(int result) {
  const std::lock_guard lock(mutex_);
  Report(result);
  if (result != 0 || step_ != Step::kOpenRoads) step_ = Step::kOver;
}

int Rendezvous::WhatIsMissing() const {
  switch (step_) {
    case Step::kFindMasters:
      return UIDL_ER_NO_MASTERS;
    case Step::kAskMasters:
    case Step::kGreetServers:
      return UIDL_ER_SERVERS_SILENT;
    case Step::kAskForDevice:
      return UIDL_ER_DEVICE_OFFLINE;
    case Step::kOpenRoads:
    case Step::kOver:
      break;
  }
  return UIDL_ER_NO_ROAD;
}

bool Rendezvous::Takes(const Message& message) const {
  switch (message.command()) {
    case MSG_HELLO_R:
    case MSG_HELLO_R_BLOCKED:
      return true;
    case MSG_P2P_PUNCH_TO:
      if (!message.SessionId()) {
        return link_->hasOldPeer() && message.Text(16, kUidLength) == link_->uid();
      }
      return message.SessionId() == link_->id();
    case MSG_RLY_REQUEST_R:
      if (!message.SessionId()) return isOldDevice_ && message.Text(16, kUidLength) == link_->uid();
      [[fallthrough]];
    case MSG_RLY_REQUEST_R2:
      return message.SessionId() == link_->id();
    case MSG_DEVICE_DENIED:
    case MSG_QUERY_DEVICE5_R:
    case MSG_QUERY_DEVICE5_BLOCKED:
    case MSG_PRECHECK_R:
    case MSG_PRECHECK2_R:
    case MSG_PRECHECK_ERR:
    case MSG_PRECHECK_UNKNOWN:
    case MSG_PRECHECK_SLEEPING:
      return message.Text(16, kUidLength) == link_->uid();
    default:
      return false;
  }
}

void Rendezvous::OnMessage(const Message& message, const Peer& from) {
  const std::lock_guard lock(mutex_);
  if (message.command() == MSG_P2P_PUNCH_TO) return OnPunch(message);
  if (step_ == Step::kAskMasters) {
    const auto isIt = [&](const sockaddr_in& master) { return IsSame(master, from.address); };
    if (std::ranges::none_of(masters_->addresses, isIt)) return;
    if (message.command() == MSG_DEVICE_DENIED) failure_ = UIDL_ER_DEVICE_DENIED;
    if (message.command() == MSG_QUERY_DEVICE5_BLOCKED) own_.SetBlocked();
    if (message.command() == MSG_QUERY_DEVICE5_R) OnServerList(message);
    return;
  }
  Server* server = FindServer(from.address);
  if (!server) return;
  server->version = message.Byte(2);
  switch (message.command()) {
    case MSG_HELLO_R_BLOCKED:
      own_.SetBlocked();
      break;
    case MSG_HELLO_R:
      own_.Add(message.Address(16));
      break;
    case MSG_RLY_REQUEST_R:
    case MSG_RLY_REQUEST_R2:
      return OnRelayAnswer(message, *server);
    default:
      return OnDeviceAnswer(message, *server);
  }
  if (step_ == Step::kGreetServers) Enter(Step::kAskForDevice);
}

// The device is told this side's addresses at the same time, and knocks too.
void Rendezvous::OnPunch(const Message& message) {
  if (link_->info().road < Road::kRelay) return;
  const bool isFirst = !punch_;
  punch_ = message;
  for (const sockaddr_in& outside : OutsideAddresses(message)) {
    Knock(*link_, MSG_KNOCK, {nullptr, outside});
  }
  for (const sockaddr_in& home : HomeAddresses(message)) Knock(*link_, MSG_KNOCK, {nullptr, home});
  if (!isFirst) return;
  lan_.AddHomes(HomeAddresses(message));
  lan_.Search();
}

void Rendezvous::OnServerList(const Message& message) {
  own_.Add(message.Address(52));
  for (const sockaddr_in& address : ReadServerList(message)) servers_.push_back({address});
  if (!servers_.empty()) Enter(Step::kGreetServers);
}

// 36 i32 an error; 52 u8 the device's router, 56 u32 the device's version
void Rendezvous::OnDeviceAnswer(const Message& message, Server& server) {
  constexpr int32_t kRefused = -6;
  switch (message.command()) {
    case MSG_DEVICE_DENIED:
      failure_ = UIDL_ER_DEVICE_DENIED;
      return;
    case MSG_PRECHECK_ERR:
      if (static_cast<int32_t>(message.Number(36)) == kRefused)
        failure_ = UIDL_ER_REFUSED_BY_SERVER;
      return;
    case MSG_PRECHECK_UNKNOWN:
      server.answer = Server::kDoesNotKnowIt;
      return CheckAnswers();
    case MSG_PRECHECK_SLEEPING:
      server.answer = Server::kKnowsItAsleep;
      return CheckAnswers();
    case MSG_PRECHECK_R:
    case MSG_PRECHECK2_R:
      break;
    default:
      return;
  }
  server.answer = Server::kKnowsDevice;
  if (step_ != Step::kAskForDevice) return;
  const uint32_t version = message.Number(56);
  isOldDevice_ = IsOldDevice(message);
  deviceRouter_ = message.Byte(52);
  link_->SetPeer(version, 0, deviceRouter_);
  if (isOldDevice_) link_->SetOldPeer();
  Enter(Step::kOpenRoads);
}

// Once all have answered and none has the device on line, there is nothing to wait for.
void Rendezvous::CheckAnswers() {
  bool isAsleep = false;
  for (const Server& server : servers_) {
    if (server.answer == Server::kSilent || server.answer == Server::kKnowsDevice) return;
    if (server.answer == Server::kKnowsItAsleep) isAsleep = true;
  }
  failure_ = isAsleep ? UIDL_ER_DEVICE_ASLEEP : UIDL_ER_UNKNOWN_DEVICE;
}

void Rendezvous::OnRelayAnswer(const Message& message, Server& server) {
  switch (ReadRelayResult(message)) {
    case 0:
      server.relays = true;
      if (!relay_) {
        relay_ = &server;
        RequestRelay();
      }
      return;
    case -1:
      failure_ = UIDL_ER_DEVICE_FULL;
      return;
    case -5:
      if (relay_) failure_ = UIDL_ER_RELAY_LIMIT;
      return;
    case -6:
      failure_ = UIDL_ER_REFUSED_BY_SERVER;
      return;
  }
}

Clock::time_point Rendezvous::OnTime(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  if (failure_ != 0) step_ = Step::kOver;
  if (now >= next_) next_ = now + Work(now);
  return next_;
}

void Rendezvous::Enter(Step step) {
  step_ = step;
  stepStart_ = Clock::now();
  next_ = stepStart_ + Work(stepStart_);
  kit_->WakeAt(next_);
}

milliseconds Rendezvous::Work(Clock::time_point now) {
  switch (step_) {
    case Step::kFindMasters:
      if (!masters_->areKnown) return milliseconds(50);
      if (masters_->addresses.empty()) {
        failure_ = UIDL_ER_NO_MASTERS;
        break;
      }
      step_ = Step::kAskMasters;
      [[fallthrough]];
    case Step::kAskMasters:
      for (const sockaddr_in& master : masters_->addresses) {
        kit_->Send(MakeDeviceQuery(link_->uid()), master);
      }
      return milliseconds(500);
    case Step::kGreetServers: {
      static std::atomic<uint32_t> serial = 0;
      static const uint16_t instance = base::RandomNumber() % 0xFFFE + 1;
      Message hello(MSG_HELLO, kHello, 24);
      hello.Set(16, serial++);
      hello.Set16(20, instance);
      SendToServers(hello);
      return seconds(1);
    }
    case Step::kAskForDevice:
      SendToServers(MakeQuestion(MSG_PRECHECK, link_->uid()));
      return milliseconds(500);
    case Step::kOpenRoads:
      return OpenRoads(now);
    case Step::kOver:
      break;
  }
  return std::chrono::hours(1);
}

// Routers that both change their ports are hardly overcome; for older devices one is enough.
milliseconds Rendezvous::PunchingTime() const {
  const int routers = own_.router() + deviceRouter_;
  if (isOldDevice_) {
    return routers > 2 * kKeepsPort ? seconds(0)
                                    : std::min<milliseconds>(punchingLimit_, seconds(6));
  }
  return routers == 2 * kChangesPort ? std::min(punchingLimit_, milliseconds(400)) : punchingLimit_;
}

milliseconds Rendezvous::OpenRoads(Clock::time_point now) {
  constexpr milliseconds kTick{100};
  constexpr uint32_t kPunchTicks = 2;
  constexpr uint32_t kPunchedTicks = 10;
  constexpr uint32_t kRelayTicks = 5;

  const Road road = link_->info().road;
  const auto elapsed = now - stepStart_;
  const bool mayPunch = elapsed < PunchingTime();
  // The relays of older devices know only one way to them at a time.
  const bool mayRelay = road == Road::kNone && elapsed < kRelayTime && !(isOldDevice_ && mayPunch);
  if (road < Road::kRelay || (!mayPunch && !mayRelay)) {
    if (road == Road::kNone) failure_ = UIDL_ER_NO_ROAD;
    ports_.StopKnocking();
    step_ = Step::kOver;
    return seconds(1);
  }
  if (punch_ && !std::exchange(searchesPorts_, true)) SearchPorts();
  const uint32_t tick = ticks_++;
  if (mayPunch && tick % (punch_ ? kPunchedTicks : kPunchTicks) == 0) {
    for (const Server& server : servers_) {
      if (isOldDevice_ || server.version >= kNewServer) RequestPunch(server);
    }
  }
  if (mayRelay && tick % kRelayTicks == 0) RequestRelay();
  return kTick;
}

void Rendezvous::SearchPorts() {
  const Message knock = MakeKnock(*link_, MSG_KNOCK);
  if (own_.router() == kKeepsPort && deviceRouter_ == kChangesPort) {
    ports_.GuessPorts(OutsideAddresses(*punch_), knock);
  }
  if (own_.router() == kChangesPort && deviceRouter_ == kKeepsPort) {
    ports_.OfferPorts(OutsideAddresses(*punch_), knock);
  }
}

// 16 uid; not for older devices: 36 four of this side's addresses at home, 100 random id, 108 u32
// this side's router; newer servers also get: 112 its addresses outside, 240 a word for each
void Rendezvous::RequestPunch(const Server& server) {
  const bool isLong = server.version >= kAddressServer;
  Message request(MSG_P2P_REQUEST, kToPunchingServer, isOldDevice_ ? 52 : isLong ? 288 : 112);
  request.Set(16, link_->uid());
  if (!isOldDevice_) {
    request.Set(36, kit_->LocalAddresses());
    request.Set(100, link_->id());
    request.Set(108, own_.router());
    if (isLong) own_.Write(request, 112, 240);
  }
  kit_->Send(request, server.address);
  if (own_.router() != kChangesPort) {
    kit_->Send(request, ExtraPort(server.address));
  }
}

// Servers listen on many ports. What they see of this side on another one tells how its router
// chooses ports.
sockaddr_in Rendezvous::ExtraPort(const sockaddr_in& server) {
  constexpr uint32_t kUsualPort = 10001;
  constexpr uint32_t kPorts = 300;
  const auto isOther = [&](const Server& one) { return !IsSame(one.address, server); };
  const auto other = std::ranges::find_if(servers_, isOther);
  const uint32_t base = other == servers_.end() ? kUsualPort : ntohs(other->address.sin_port);
  const uint32_t choice = base::WallClockMs() % 60 * 5 + extraPorts_++ % 5;
  sockaddr_in address = server;
  address.sin_port = htons(base + 1 + choice % kPorts);
  return address;
}

void Rendezvous::RequestRelay() {
  link_->ExpectAnswer(Road::kRelay);
  for (const Server& server : servers_) {
    const bool isChosen = &server == relay_;
    if (isOldDevice_) {
      const Command command = isChosen ? MSG_RLY_SESSION_INFO_REQUEST : MSG_RLY_REQUEST;
      kit_->Send(MakeQuestion(command, link_->uid()), server.address);
    } else if (server.relays) {
      kit_->Send(MakeRelayStart(link_->uid(), link_->id(), own_.router(), isChosen),
                 server.address);
    } else if (server.version >= kNewServer) {
      kit_->Send(MakeRelayRequest(link_->uid(), link_->id()), server.address);
    }
  }
}

// 16 uid, 36 the road's address, 52 u8 the device's router and 53 this side's, 54 u8 kind of road,
// 56 i32 result, 60 u32 the device's version, 64 u32 version, 68 random id, 76 this side's
// addresses at home, 140 outside, 268 the device's at home, 332 outside, 460 a word for each
// address of this side, 492 what the servers add, 540 u32 milliseconds
void Rendezvous::Report(int result) {
  constexpr uint8_t kKinds[] = {2, 0, 1, 1, 0xFF};
  const Link::Info info = link_->info();
  Message report(MSG_CONNECT_RESULT, kToServer, 544);
  report.Set(16, link_->uid());
  if (info.road != Road::kNone) {
    report.Set(36, info.address);
    report.SetByte(37, 0);  // this one has no family
  }
  report.SetByte(52, deviceRouter_);
  report.SetByte(53, own_.router());
  report.SetByte(54, kKinds[static_cast<int>(info.road)]);
  report.Set(56, result);
  report.Set(60, info.version);
  report.Set(64, kKitVersion);
  report.Set(68, link_->id());
  report.Set(76, kit_->LocalAddresses());
  own_.Write(report, 140, 460);
  if (punch_) {
    report.Set(268, HomeAddresses(*punch_));
    report.Set(332, OutsideAddresses(*punch_));
    for (size_t i = 0; i < 32; ++i) report.SetByte(492 + i, punch_->Byte(260 + i));
  }
  const auto time = std::chrono::duration_cast<milliseconds>(Clock::now() - start_);
  report.Set(540, time.count());
  for (const Server& server : servers_) {
    if (server.version >= kReportServer) kit_->Send(report, server.address);
  }
}

void Rendezvous::SendToServers(const Message& message) {
  for (const Server& server : servers_) kit_->Send(message, server.address);
}

Rendezvous::Server* Rendezvous::FindServer(const sockaddr_in& address) {
  const auto isIt = [&](const Server& server) { return IsSame(server.address, address); };
  const auto found = std::ranges::find_if(servers_, isIt);
  return found == servers_.end() ? nullptr : &*found;
}

}  // namespace uidl
