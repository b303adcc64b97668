#include "uidl/rendezvous.h"

#include <algorithm>
#include <utility>

#include "uidl/error_codes.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr uint8_t kNewServer = 10;      // protocol versions from which on servers know random ids,
constexpr uint8_t kAddressServer = 11;  // take this side's addresses,
constexpr uint8_t kReportServer = 12;   // and want to hear how connects end
constexpr uint32_t kNewDevice = 0x010E0000;
constexpr seconds kRelayTime{60};

}  // namespace

Rendezvous::Rendezvous(std::shared_ptr<Kit> kit, std::shared_ptr<const Masters> masters,
                       PortSearch& ports, Link& link)
    : kit_(std::move(kit)), ports_(ports), link_(link), masters_(std::move(masters)) {
  kit_->Join(*this);
}

Rendezvous::~Rendezvous() {
  kit_->Leave(*this);
  if (!isReported_ && result_ < 0) Report(result_);
}

int Rendezvous::WhatIsMissing() const {
  switch (step_) {
    case Step::kFindMasters:
      return kNoMasters;
    case Step::kAskMasters:
    case Step::kGreetServers:
      return kServersAreSilent;
    case Step::kAskForDevice:
      return kDeviceIsOffline;
    case Step::kOpenRoads:
    case Step::kOver:
      break;
  }
  return kNoRoad;
}

bool Rendezvous::Takes(const Message& message) const {
  switch (message.command()) {
    case MSG_HELLO_R:
    case MSG_HELLO_R_BLOCKED:
      return true;
    case MSG_RLY_REQUEST_R:
      if (!message.SessionId()) return isOldDevice_ && message.Text(16, kUidLength) == link_.uid();
      [[fallthrough]];
    case MSG_RLY_REQUEST_R2:
      return message.SessionId() == link_.id();
    case MSG_DEVICE_DENIED:
    case MSG_QUERY_DEVICE5_R:
    case MSG_QUERY_DEVICE5_BLOCKED:
    case MSG_PRECHECK_R:
    case MSG_PRECHECK2_R:
    case MSG_PRECHECK_ERR:
    case MSG_PRECHECK_UNKNOWN:
    case MSG_PRECHECK_SLEEPING:
      return message.Text(16, kUidLength) == link_.uid();
    default:
      return false;
  }
}

void Rendezvous::OnMessage(const Message& message, const Peer& from) {
  if (step_ == Step::kAskMasters) {
    const auto isIt = [&](const sockaddr_in& master) { return IsSame(master, from.address); };
    if (std::ranges::none_of(masters_->addresses, isIt)) return;
    if (message.command() == MSG_DEVICE_DENIED) failure_ = kDeviceDenied;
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
      failure_ = kDeviceDenied;
      return;
    case MSG_PRECHECK_ERR:
      if (static_cast<int32_t>(message.Number(36)) == kRefused) failure_ = kRefusedByServer;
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
  isOldDevice_ = server.version < kNewServer || version < kNewDevice;
  link_.SetDevice(version, isOldDevice_);
  deviceRouter_ = message.Byte(52);
  Enter(Step::kOpenRoads);
}

// Once all have answered and none has the device on line, there is nothing to wait for.
void Rendezvous::CheckAnswers() {
  bool isAsleep = false;
  for (const Server& server : servers_) {
    if (server.answer == Server::kSilent || server.answer == Server::kKnowsDevice) return;
    if (server.answer == Server::kKnowsItAsleep) isAsleep = true;
  }
  failure_ = isAsleep ? kDeviceIsAsleep : kUnknownDevice;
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
      failure_ = kNoFreeSession;
      return;
    case -5:
      if (relay_) failure_ = kRelayLimit;
      return;
    case -6:
      failure_ = kRefusedByServer;
      return;
  }
}

Clock::time_point Rendezvous::OnTime(Clock::time_point now) {
  if (result_ == 0 && !isReported_) {
    Report(0);
    if (step_ != Step::kOpenRoads) step_ = Step::kOver;
  }
  if (failure_ != 0) step_ = Step::kOver;
  if (now >= next_) next_ = now + Work(now);
  return next_;
}

void Rendezvous::Enter(Step step) {
  step_ = step;
  stepStart_ = Clock::now();
  next_ = stepStart_ + Work(stepStart_);
}

milliseconds Rendezvous::Work(Clock::time_point now) {
  switch (step_) {
    case Step::kFindMasters:
      if (!masters_->areKnown) return milliseconds(50);
      if (masters_->addresses.empty()) {
        failure_ = kNoMasters;
        break;
      }
      step_ = Step::kAskMasters;
      [[fallthrough]];
    case Step::kAskMasters:
      for (const sockaddr_in& master : masters_->addresses) {
        kit_->Send(MakeDeviceQuery(link_.uid()), master);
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
      SendToServers(MakeQuestion(MSG_PRECHECK, link_.uid()));
      return milliseconds(500);
    case Step::kOpenRoads:
      return OpenRoads(now);
    case Step::kOver:
      break;
  }
  return seconds(1);
}

// Routers that both change their ports are hardly overcome; for older devices one is enough.
milliseconds Rendezvous::PunchingTime() const {
  const int routers = own_.router() + deviceRouter_;
  if (isOldDevice_) return routers > 2 * OwnAddresses::kKeepsPort ? seconds(0) : seconds(6);
  return routers == 2 * OwnAddresses::kChangesPort ? milliseconds(400) : seconds(10);
}

milliseconds Rendezvous::OpenRoads(Clock::time_point now) {
  constexpr milliseconds kTick{100};
  constexpr uint32_t kPunchTicks = 2;
  constexpr uint32_t kPunchedTicks = 10;
  constexpr uint32_t kRelayTicks = 5;

  const Road road = link_.road();
  const auto elapsed = now - stepStart_;
  const bool mayPunch = elapsed < PunchingTime();
  // The relays of older devices know only one way to them at a time.
  const bool mayRelay = road == Road::kNone && elapsed < kRelayTime && !(isOldDevice_ && mayPunch);
  if (road < Road::kRelay || (!mayPunch && !mayRelay)) {
    if (road == Road::kNone) failure_ = kNoRoad;
    ports_.StopKnocking();
    step_ = Step::kOver;
    return seconds(1);
  }
  if (link_.isPunched() && !std::exchange(searchesPorts_, true)) SearchPorts();
  const uint32_t tick = ticks_++;
  if (mayPunch && tick % (link_.isPunched() ? kPunchedTicks : kPunchTicks) == 0) {
    for (const Server& server : servers_) {
      if (isOldDevice_ || server.version >= kNewServer) RequestPunch(server);
    }
  }
  if (mayRelay && tick % kRelayTicks == 0) RequestRelay();
  return kTick;
}

void Rendezvous::SearchPorts() {
  const Message knock = link_.MakeKnock(MSG_KNOCK);
  if (own_.router() == OwnAddresses::kKeepsPort && deviceRouter_ == OwnAddresses::kChangesPort) {
    ports_.GuessPorts(link_.DeviceAddresses(), knock);
  }
  if (own_.router() == OwnAddresses::kChangesPort && deviceRouter_ == OwnAddresses::kKeepsPort) {
    ports_.OfferPorts(link_.DeviceAddresses(), knock);
  }
}

// 16 uid; not for older devices: 36 four of this side's addresses at home, 100 random id, 108 u32 this side's router;
// newer servers also get: 112 its addresses outside, 240 a word for each
void Rendezvous::RequestPunch(const Server& server) {
  const bool isLong = server.version >= kAddressServer;
  Message request(MSG_P2P_REQUEST, kToPunchingServer, isOldDevice_ ? 52 : isLong ? 288 : 112);
  request.Set(16, link_.uid());
  if (!isOldDevice_) {
    request.Set(36, kit_->LocalAddresses());
    request.Set(100, link_.id());
    request.Set(108, own_.router());
    if (isLong) own_.Write(request, 112, 240);
  }
  kit_->Send(request, server.address);
  if (own_.router() != OwnAddresses::kChangesPort) {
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
  link_.ExpectRelay();
  for (const Server& server : servers_) {
    const bool isChosen = &server == relay_;
    if (isOldDevice_) {
      const Command command = isChosen ? MSG_RLY_SESSION_INFO_REQUEST : MSG_RLY_REQUEST;
      kit_->Send(MakeQuestion(command, link_.uid()), server.address);
    } else if (server.relays) {
      kit_->Send(MakeRelayStart(link_.uid(), link_.id(), own_.router(), isChosen), server.address);
    } else if (server.version >= kNewServer) {
      kit_->Send(MakeRelayRequest(link_.uid(), link_.id()), server.address);
    }
  }
}

// 53 u8 this side's router, 56 i32 result, 76 this side's addresses at home, 140 outside, 460 a
// word for each of these, 540 u32 milliseconds; the rest is the session's
void Rendezvous::Report(int result) {
  isReported_ = true;
  Message report(MSG_CONNECT_RESULT, kToServer, 544);
  link_.Describe(report);
  report.SetByte(52, deviceRouter_);
  report.SetByte(53, own_.router());
  report.Set(56, result);
  report.Set(76, kit_->LocalAddresses());
  own_.Write(report, 140, 460);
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
