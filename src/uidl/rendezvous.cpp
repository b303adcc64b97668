#include "uidl/rendezvous.h"

#include <netdb.h>

#include <algorithm>

#include "base/log.h"
#include "base/settings.h"
#include "uidl/error_codes.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr size_t kMostMasters = 12;
constexpr size_t kMostServers = 32;
constexpr uint8_t kNewServer = 10;      // protocol versions from which on servers know random ids,
constexpr uint8_t kAddressServer = 11;  // take this side's addresses,
constexpr uint8_t kReportServer = 12;   // and want to hear how connects end
constexpr uint32_t kNewDevice = 0x010E0000;
constexpr seconds kPunchingTime{10};
constexpr seconds kRelayTime{60};

}  // namespace

Rendezvous::Rendezvous(std::shared_ptr<Kit> kit, Link& link)
    : kit_(std::move(kit)), link_(link), masters_(FindMasters()) {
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

// On a thread that may outlive everything else, since a resolver can't be stopped.
std::shared_ptr<const Rendezvous::Masters> Rendezvous::FindMasters() {
  const auto masters = std::make_shared<Masters>();
  const auto find = [masters, hosts = base::settings().uidlMasters,
                     port = std::to_string(base::settings().uidlMasterPort)] {
    for (const std::string& host : hosts) {
      addrinfo hints{};
      hints.ai_family = AF_INET;
      hints.ai_socktype = SOCK_DGRAM;
      addrinfo* found = nullptr;
      if (getaddrinfo(host.c_str(), port.c_str(), &hints, &found) != 0) continue;
      for (const addrinfo* one = found; one; one = one->ai_next) {
        if (masters->addresses.size() == kMostMasters) break;
        masters->addresses.push_back(*reinterpret_cast<const sockaddr_in*>(one->ai_addr));
      }
      freeaddrinfo(found);
    }
    masters->areKnown = true;
  };
  std::thread(find).detach();
  return masters;
}

bool Rendezvous::Takes(const Message& message) const {
  switch (message.command()) {
    case MSG_HELLO_R:
    case MSG_HELLO_R_BLOCKED:
      return true;
    case MSG_RLY_REQUEST_R:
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

void Rendezvous::OnMessage(const Message& message, const sockaddr_in& from) {
  if (step_ == Step::kAskMasters) {
    const auto isIt = [&](const sockaddr_in& master) { return IsSame(master, from); };
    if (std::ranges::none_of(masters_->addresses, isIt)) return;
    if (message.command() == MSG_DEVICE_DENIED) failure_ = kDeviceDenied;
    if (message.command() == MSG_QUERY_DEVICE5_BLOCKED) own_.SetBlocked();
    if (message.command() == MSG_QUERY_DEVICE5_R) OnServerList(message);
    return;
  }
  Server* server = FindServer(from);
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

// 52 this side's address, 70 u16 count; then so many items: u8 type, u8, u16 size, data
void Rendezvous::OnServerList(const Message& message) {
  constexpr uint8_t kServers = 2;
  own_.Add(message.Address(52));
  size_t at = 72;
  for (int items = message.Number16(70); items > 0 && at + 4 <= message.size(); --items) {
    const size_t end = std::min<size_t>(at + 4 + message.Number16(at + 2), message.size());
    const bool areServers = message.Byte(at) == kServers;
    for (at += 4; areServers && at + kAddressSize <= end; at += kAddressSize) {
      const sockaddr_in address = message.Address(at);
      if (address.sin_port == 0 || FindServer(address)) continue;
      if (servers_.size() < kMostServers) servers_.push_back({address});
    }
    at = end;
  }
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
  if (server.version < kNewServer || version < kNewDevice) {
    base::deviceLog(base::kLogResult, "UIDL: the device is too old to be reached through servers");
    failure_ = kNoRoad;
    return;
  }
  link_.SetDeviceVersion(version);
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

// 36 i32 result, 40 random id
void Rendezvous::OnRelayAnswer(const Message& message, Server& server) {
  switch (static_cast<int32_t>(message.Number(36))) {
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
    case Step::kAskMasters: {
      Message query(MSG_QUERY_DEVICE5, kToMaster, 54);  // 16 uid, 52 u8 6
      query.Set(16, link_.uid());
      query.SetByte(52, 6);
      for (const sockaddr_in& master : masters_->addresses) kit_->Send(query, master);
      return milliseconds(500);
    }
    case Step::kGreetServers: {
      static std::atomic<uint32_t> serial = 0;
      static const uint16_t instance = base::RandomNumber() % 0xFFFE + 1;
      Message hello(MSG_HELLO, kHello, 24);
      hello.Set(16, serial++);
      hello.Set16(20, instance);
      SendToServers(hello);
      return seconds(1);
    }
    case Step::kAskForDevice: {
      Message question(MSG_PRECHECK, kToServer, 36);
      question.Set(16, link_.uid());
      SendToServers(question);
      return milliseconds(500);
    }
    case Step::kOpenRoads:
      return OpenRoads(now);
    case Step::kOver:
      break;
  }
  return seconds(1);
}

milliseconds Rendezvous::OpenRoads(Clock::time_point now) {
  constexpr milliseconds kTick{100};
  constexpr uint32_t kPunchTicks = 2;
  constexpr uint32_t kPunchedTicks = 10;
  constexpr uint32_t kRelayTicks = 5;
  constexpr int kBothChangePorts = 2 * OwnAddresses::kChangesPort;

  const Road road = link_.road();
  const int routers = own_.router() + deviceRouter_;
  const milliseconds punchingTime =
      routers == kBothChangePorts ? milliseconds(400) : milliseconds(kPunchingTime);
  const bool mayPunch = now - stepStart_ < punchingTime;
  const bool mayRelay = road == Road::kNone && now - stepStart_ < kRelayTime;
  if (road < Road::kRelay || (!mayPunch && !mayRelay)) {
    if (road == Road::kNone) failure_ = kNoRoad;
    step_ = Step::kOver;
    return seconds(1);
  }
  const uint32_t tick = ticks_++;
  if (mayPunch && tick % (link_.isPunched() ? kPunchedTicks : kPunchTicks) == 0) {
    for (const Server& server : servers_) {
      if (server.version >= kNewServer) RequestPunch(server);
    }
  }
  if (mayRelay && tick % kRelayTicks == 0) RequestRelay();
  return kTick;
}

// 16 uid, 36 four of this side's addresses at home, 100 random id, 108 u32 this side's router;
// newer servers also: 112 its addresses outside, 240 a word for each
void Rendezvous::RequestPunch(const Server& server) {
  const bool isLong = server.version >= kAddressServer;
  Message request(MSG_P2P_REQUEST, kToPunchingServer, isLong ? 288 : 112);
  request.Set(16, link_.uid());
  request.Set(36, kit_->LocalAddresses());
  request.Set(100, link_.id());
  request.Set(108, own_.router());
  if (isLong) own_.Write(request, 112, 240);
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

// A relay is asked first whether it will do it and then to begin.
void Rendezvous::RequestRelay() {
  link_.ExpectRelay();
  // 16 uid, 36 random id, 44 u32 60000
  Message request(MSG_RLY_REQUEST, kToServer, 48);
  request.Set(16, link_.uid());
  request.Set(36, link_.id());
  request.Set(44, 60000);
  // 16 uid, 36 random id, 44 u32 chosen, 48 u32 version, 52 u32 20, 56 u32 this side's router
  Message begin(MSG_RLY_SESSION_INFO_REQUEST, kToServer, 60);
  begin.Set(16, link_.uid());
  begin.Set(36, link_.id());
  begin.Set(48, kKitVersion);
  begin.Set(52, 20);
  begin.Set(56, own_.router());
  for (const Server& server : servers_) {
    if (server.version < kNewServer) continue;
    begin.Set(44, &server == relay_);
    kit_->Send(server.relays ? begin : request, server.address);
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
