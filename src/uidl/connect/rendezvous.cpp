#include "uidl/connect/rendezvous.h"

#include <algorithm>
#include <utility>

#include "uidl.h"
#include "uidl/link/hole_punching.h"

namespace uidl {
namespace {

using std::chrono::seconds;

// The first protocol version of servers that accept a list of this side's public addresses.
constexpr uint8_t kAddressServer = 11;

constexpr seconds kStepLimit{60};
constexpr seconds kDenialTime{1};  // after a denial, how long another master may still name servers
constexpr milliseconds kQuestionPeriod{500};

}  // namespace

Rendezvous::Rendezvous(std::shared_ptr<Kit> kit, std::shared_ptr<Link> link,
                       std::shared_ptr<const Masters> masters, const Options& options,
                       PortSearch& ports, LanSearch& lan)
    : kit_(std::move(kit)),
      link_(std::move(link)),
      masters_(std::move(masters)),
      options_(options),
      ports_(ports),
      lan_(lan),
      servers_(link_->uid(), link_->id(), options_.manners.wakesDevices && !options_.onlyLooks) {}

Message Rendezvous::SetResult(int result) {
  const std::lock_guard lock(mutex_);
  outside_.reset();
  const Message report = MakeReport(result);
  if (!options_.onlyLooks) {
    for (const Server& server : servers_.all()) {
      if (server.version >= kReportServer) kit_->Send(report, server.address);
    }
    if (result == 0) ReportToOldServer();
  }
  if (result != 0 || options_.onlyLooks || step_ != Step::kOpenRoads) step_ = Step::kOver;
  return report;
}

void Rendezvous::Tell(const Message& message) const {
  const std::lock_guard lock(mutex_);
  for (const Server& server : servers_.all()) kit_->Send(message, server.address);
}

bool Rendezvous::HasServers() const {
  const std::lock_guard lock(mutex_);
  return !servers_.all().empty();
}

bool Rendezvous::HasAskedRelaysFor(milliseconds time) const {
  const std::lock_guard lock(mutex_);
  return firstRelay_ <= Clock::now() - time;
}

int Rendezvous::WhatIsMissing() const {
  const std::lock_guard lock(mutex_);
  switch (step_) {
    case Step::kFindMasters:
      return UIDL_ER_NO_MASTERS;
    case Step::kAskMasters:
      return UIDL_ER_SERVERS_SILENT;
    case Step::kGreetServers:
      return UIDL_ER_NO_HELLO;
    case Step::kAskForDevice:
      return servers_.IsAsleep(Clock::now()) ? UIDL_ER_DEVICE_ASLEEP : UIDL_ER_DEVICE_OFFLINE;
    case Step::kOpenRoads:
    case Step::kOver:
      break;
  }
  return UIDL_ER_NO_ROAD;
}

bool Rendezvous::Takes(const Message& message) const {
  const auto isNamed = [&] { return message.Text(16, kUidLength) == link_->uid(); };
  switch (message.command()) {
    case MSG_HELLO_R:
    case MSG_HELLO_R_BLOCKED:
    case MSG_DIAG_HELLO_R:
    case MSG_DIAG_HELLO_R_BLOCKED:
      return true;
    case MSG_P2P_PUNCH_TO:
    case MSG_RLY_REQUEST_R:
      if (!message.SessionId()) return link_->hasOldPeer() && isNamed();
      [[fallthrough]];
    case MSG_RLY_REQUEST_R2:
      return message.SessionId() == link_->id();
    case MSG_DEVICE_DENIED:
    case MSG_QUERY_DEVICE2_R:
    case MSG_QUERY_DEVICE4_R:
    case MSG_QUERY_DEVICE5_R:
    case MSG_QUERY_DEVICE2_BLOCKED:
    case MSG_QUERY_DEVICE4_BLOCKED:
    case MSG_QUERY_DEVICE5_BLOCKED:
    case MSG_PRECHECK_R:
    case MSG_PRECHECK2_R:
    case MSG_PRECHECK_ERR:
    case MSG_PRECHECK_UNKNOWN:
    case MSG_PRECHECK_SLEEPING:
      return isNamed();
    default:
      return false;
  }
}

void Rendezvous::OnMessage(const Message& message, const Peer& from) {
  const std::lock_guard lock(mutex_);
  if (step_ == Step::kOver) return;
  if (message.command() == MSG_P2P_PUNCH_TO) return OnPunch(message);
  // Accept messages only from the device's servers, and from masters that were queried. A host can
  // be both.
  const auto isIt = [&](const sockaddr_in& master) { return IsSame(master, from.address); };
  const bool isFromMaster =
      step_ != Step::kFindMasters && std::ranges::any_of(masters_->addresses(), isIt);
  Server* server = servers_.Find(from.address);
  if (!server && !isFromMaster) return;
  switch (message.command()) {
    case MSG_DEVICE_DENIED:
      isDenied_ = true;
      return;
    case MSG_QUERY_DEVICE2_BLOCKED:
    case MSG_QUERY_DEVICE4_BLOCKED:
    case MSG_QUERY_DEVICE5_BLOCKED:
      return kit_->outside().SetBlocked();
    case MSG_QUERY_DEVICE2_R:
    case MSG_QUERY_DEVICE4_R:
    case MSG_QUERY_DEVICE5_R:
      return OnServerList(message);
    default:
      if (server) OnServer(message, *server);
      return;
  }
}

// Adds the servers that a master has named. Masters can name different servers, and a late answer
// can arrive when the other servers are already in use.
void Rendezvous::OnServerList(const Message& message) {
  const NamedServers named =
      HearMaster(*kit_, link_->uid(), message, options_.manners.needsAdvance);
  kit_->outside().Add(named.seen);
  if (named.failure == UIDL_ER_DEVICE_DENIED) failure_ = named.failure;
  if (named.addresses.empty()) return;
  const size_t known = servers_.all().size();
  for (const sockaddr_in& address : named.addresses) servers_.Add(address, Clock::now());
  std::vector<sockaddr_in> addresses;  // the servers that all masters have named
  for (const Server& server : servers_.all()) addresses.push_back(server.address);
  kit_->knownDevices().Add(link_->uid(), {}, std::move(addresses));
  if (servers_.all().size() == known) return;
  if (step_ == Step::kAskMasters) return Enter(Step::kGreetServers);
  if (step_ == Step::kGreetServers) return;
  for (size_t i = known; i < servers_.all().size(); ++i) Ask(servers_.all()[i]);
  nextQuestion_ = Clock::now() + kQuestionPeriod;
}

void Rendezvous::OnServer(const Message& message, Server& server) {
  switch (message.command()) {
    case MSG_HELLO_R_BLOCKED:
    case MSG_DIAG_HELLO_R_BLOCKED:
      kit_->outside().SetBlocked();
      break;
    case MSG_HELLO_R:
    case MSG_DIAG_HELLO_R:
      kit_->outside().Add(message.Address(16));
      break;
    case MSG_RLY_REQUEST_R:
    case MSG_RLY_REQUEST_R2:
      return OnRelayAnswer(message, server);
    default:
      return OnDeviceAnswer(message, server);
  }
  server.version = message.Byte(2);
  if (step_ == Step::kGreetServers) Enter(Step::kAskForDevice);
}

void Rendezvous::OnDeviceAnswer(const Message& message, Server& server) {
  const auto now = Clock::now();
  if (const int refusal = servers_.OnDeviceAnswer(message, server, now)) failure_ = refusal;
  if (message.command() == MSG_PRECHECK_ERR) return;
  if (server.answer == Server::kKnowsDevice && step_ == Step::kAskForDevice) {
    firstToKnow_ = server.address;
    OnDeviceKnown(message);
  }
  CheckAnswers(now);
}

// Called with the first answer that says that the device is online. The answer has the type of the
// device's router (u8) at offset 52, and its library version (u32) at offset 56.
void Rendezvous::OnDeviceKnown(const Message& message) {
  knowsDevice_ = true;
  isOldDevice_ = IsOldDevice(message);
  deviceRouter_ = message.Byte(52);
  if (options_.onlyLooks) return link_->WakeOpener();
  link_->SetPeer(message.Number(56), 0, deviceRouter_);
  if (isOldDevice_) link_->SetOldPeer();
  Enter(Step::kOpenRoads);
}

// Ends the attempt early if the servers' answers show that the device can't be reached.
void Rendezvous::CheckAnswers(Clock::time_point now) {
  const int failure = servers_.failure(now);
  if (failure == UIDL_ER_DEVICE_ASLEEP && link_->info().road != Road::kNone) return;
  if (failure != 0) failure_ = failure;
}

void Rendezvous::OnRelayAnswer(const Message& message, Server& server) {
  const bool hadRelay = servers_.HasRelay();
  const int refusal = servers_.OnRelayAnswer(message, server);
  if (refusal == UIDL_ER_RELAY_LIMIT && !hadRelay) return;  // another server may still accept
  if (refusal != 0) failure_ = refusal;
  if (!hadRelay && servers_.HasRelay()) RequestRelay();
}

// Handles a punch request, in which a server sends the device's addresses. The device gets this
// side's addresses at the same time, and both sides send punch messages. Longer forms also have the
// current type of the device's router (u32) at offset 128.
void Rendezvous::OnPunch(const Message& message) {
  if (link_->info().road < Road::kRelay) return;
  if (const uint8_t router = message.Byte(128)) deviceRouter_ = router;
  const bool isFirst = !punch_;
  punch_ = message;
  if (searchesPorts_) ports_.AddAddresses(OutsideAddresses(message));
  KnockWhereToldTo(*link_, message);
  if (!isFirst || !link_->options().usesLan) return;
  lan_.AddHomes(HomeAddresses(message));
  lan_.Search();
}

Clock::time_point Rendezvous::OnTime(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  if (failure_ != 0) step_ = Step::kOver;
  if (step_ == Step::kOver) return Clock::time_point::max();
  if (step_ != Step::kOpenRoads && now - stepStart_ >= kStepLimit) isStuck_ = true;
  if (now >= next_) next_ = now + Work(now);
  return isStuck_ || step_ == Step::kOpenRoads ? next_ : std::min(next_, stepStart_ + kStepLimit);
}

void Rendezvous::Enter(Step step) {
  step_ = step;
  stepStart_ = Clock::now();
  next_ = stepStart_ + Work(stepStart_);
  kit_->WakeAt(*this, next_);
}

milliseconds Rendezvous::Work(Clock::time_point now) {
  switch (step_) {
    case Step::kFindMasters:
      if (!masters_->areKnown()) return milliseconds(50);
      if (options_.manners.usesOnlyTcpRelays) {
        step_ = Step::kOver;
        return kStepLimit;
      }
      if (masters_->addresses().empty()) {
        isStuck_ = true;
        return kStepLimit;
      }
      step_ = Step::kAskMasters;
      stepStart_ = now;
      [[fallthrough]];
    case Step::kAskMasters:
      if (isDenied_ && now - stepStart_ >= kDenialTime) {
        failure_ = UIDL_ER_DEVICE_DENIED;
        step_ = Step::kOver;
        return kStepLimit;
      }
      for (const sockaddr_in& master : masters_->addresses()) {
        kit_->Send(MakeDeviceQuery(link_->uid()), master);
      }
      return milliseconds(500);
    case Step::kGreetServers:
      for (const Server& server : servers_.all()) kit_->Send(MakeHello(), server.address);
      return seconds(1);
    case Step::kAskForDevice:
      for (const Server& server : servers_.all()) Ask(server);
      CheckAnswers(now);
      return kQuestionPeriod;
    case Step::kOpenRoads:
      return OpenRoads(now);
    case Step::kOver:
      break;
  }
  return kStepLimit;
}

// Asks a server whether the device is online.
void Rendezvous::Ask(const Server& server) {
  kit_->Send(servers_.Question(server), server.address);
}

// Returns how long to try hole punching. If both routers change ports, it hardly ever succeeds and
// gets only 400 ms. If relays are requested only after hole punching, it is skipped when even one
// router changes ports.
milliseconds Rendezvous::PunchingTime() const {
  const Limits& limits = options_.limits;
  const int routers = kit_->outside().router() + deviceRouter_;
  if (deviceRouter_ == kOnlyTcp || (IsSequential() && routers > 2 * kKeepsPort)) {
    return milliseconds(0);
  }
  if (routers == 2 * kChangesPort) return std::min(limits.p2p, milliseconds(400));
  return IsSequential() ? std::min(limits.p2p, limits.p2pInTurn) : limits.p2p;
}

bool Rendezvous::OneRouterChangesPorts() const {
  return kit_->outside().router() + deviceRouter_ == kKeepsPort + kChangesPort;
}

// Returns the time between two requests for hole punching. It is shorter if each request goes to
// only one server, so that all servers get one soon.
milliseconds Rendezvous::PunchPeriod() const {
  constexpr size_t kManyServers = 4;
  const bool takeTurns = options_.manners.asksOneServerAtATime && !OneRouterChangesPorts();
  if (punch_) return milliseconds(takeTurns ? 200 : 1000);
  return milliseconds(takeTurns && servers_.all().size() >= kManyServers ? 50 : 200);
}

milliseconds Rendezvous::OpenRoads(Clock::time_point now) {
  constexpr milliseconds kLook{50};
  constexpr milliseconds kRelayPeriod{500};

  if (now >= nextQuestion_ && servers_.MayAnswer(now)) {
    nextQuestion_ = now + kQuestionPeriod;
    for (const Server& server : servers_.all()) {
      if (server.answer == Server::kSilent) Ask(server);
    }
  }
  const Road road = link_->info().road;
  const auto elapsed = now - stepStart_;
  const milliseconds punchingTime = PunchingTime();
  const milliseconds relayStart = IsSequential() ? punchingTime : milliseconds(0);
  const bool mayPunch = elapsed < punchingTime;
  const bool mayRelay =
      road == Road::kNone && elapsed >= relayStart && elapsed < relayStart + kStepLimit;
  if (road < Road::kRelay || (!mayPunch && !mayRelay)) {
    if (road == Road::kNone) failure_ = UIDL_ER_NO_ROAD;
    ports_.StopKnocking();
    step_ = Step::kOver;
    return kStepLimit;
  }
  if (road == Road::kNone) CheckAnswers(now);
  if (punch_ && !searchesPorts_) SearchPorts();
  if (mayPunch && now >= nextPunch_) {
    nextPunch_ = now + PunchPeriod();
    RequestPunches();
  }
  if (mayRelay && now >= nextRelay_) {
    nextRelay_ = now + kRelayPeriod;
    firstRelay_ = std::min(firstRelay_, now);
    RequestRelay();
  }
  return kLook;
}

// Starts to guess or offer ports if exactly one of the two routers changes ports. This is checked
// again until it starts, because this side's router type may become known only later.
void Rendezvous::SearchPorts() {
  if (!options_.manners.sendsProbes || !OneRouterChangesPorts()) return;
  searchesPorts_ = true;
  const Message knock = MakeKnock(*link_, MSG_KNOCK);
  if (deviceRouter_ == kChangesPort) {
    ports_.GuessPorts(OutsideAddresses(*punch_), knock);
  } else {
    ports_.OfferPorts(OutsideAddresses(*punch_), knock);
  }
}

void Rendezvous::RequestPunches() {
  std::vector<const Server*> able;
  for (const Server& server : servers_.all()) {
    if (isOldDevice_ || server.version >= kNewServer) able.push_back(&server);
  }
  if (able.empty()) return;
  const Server* const first = servers_.Find(firstToKnow_);
  if (OneRouterChangesPorts() && std::ranges::count(able, first) != 0) {
    able = {first};  // ports will be guessed close to the one that this server has seen
  } else if (options_.manners.asksOneServerAtATime) {
    able = {able[nextServer_++ % able.size()]};
  }
  for (const Server* server : able) RequestPunch(*server);
}

// Asks a server to arrange hole punching. Fields of the message, by byte offset:
//    16  uid of the device; nothing but zeros follows for older devices
//    36  four local addresses of this side
//   100  random id of the session
//   108  u32 type of this side's router
//   112  eight public addresses of this side; left out for older servers
//   240  a u32 flag for each public address; left out for older servers
void Rendezvous::RequestPunch(const Server& server) {
  const bool isLong = server.version >= kAddressServer;
  Message request(MSG_P2P_REQUEST, kToPunchingServer, isOldDevice_ ? 52 : isLong ? 288 : 112);
  request.Set(16, link_->uid());
  if (!isOldDevice_) {
    if (link_->options().usesLan) request.Set(36, kit_->LocalAddresses());
    request.Set(100, link_->id());
    request.Set(108, kit_->outside().router());
    if (isLong) kit_->outside().Write(request, 112, 240);
  }
  kit_->Send(request, server.address);
  if (options_.manners.sendsProbes && kit_->outside().router() != kChangesPort) {
    const auto isOther = [&](const Server& one) { return !IsSame(one.address, server.address); };
    const auto other = std::ranges::find_if(servers_.all(), isOther);
    const uint16_t port = other == servers_.all().end() ? 0 : ntohs(other->address.sin_port);
    kit_->Send(request, ExtraPort(server.address, port, extraPorts_++));
  }
}

void Rendezvous::RequestRelay() {
  // An older device can't distinguish two sessions of this client behind a relay. Don't request a
  // relay if a session with this device is already open.
  if (isOldDevice_ && kit_->Reaches(link_->uid())) return;
  link_->ExpectAnswer(Road::kRelay);
  for (const Server& server : servers_.all()) {
    if (server.relays) {
      // Each request makes an older device reserve a session for a while. Send it to one server
      // only.
      if (isOldDevice_ && !server.isChosen) continue;
      kit_->Send(servers_.RelayStart(server, isOldDevice_, kit_->outside().router()),
                 server.address);
    } else if (isOldDevice_ || server.version >= kNewServer) {
      kit_->Send(servers_.RelayRequest(server, isOldDevice_), server.address);
    }
  }
}

// Makes the report about the result of the connect. Fields of the message, by byte offset:
//    16  uid of the device
//    36  address that session messages are sent to
//    52  u8 type of the device's router; at 53, type of this side's router
//    54  u8 type of the route, from kRouteCodes
//    56  i32 result
//    60  u32 library version of the device; at 64, library version of this side
//    68  random id of the session
//    76  four local addresses of this side
//   140  eight public addresses of this side
//   268  four local addresses of the device
//   332  eight public addresses of the device
//   460  a u32 flag for each public address of this side
//   492  32 bytes from the punch request, returned unchanged
//   524  address of the relay
//   540  u32 duration of the connect in milliseconds
Message Rendezvous::MakeReport(int result) const {
  constexpr uint8_t kKinds[] = {2, 0, 1, 1, 0xFF};
  const Link::Info info = link_->info();
  Message report(MSG_CONNECT_RESULT, kToServer, 544);
  report.Set(16, link_->uid());
  if (info.road != Road::kNone) {
    report.Set(36, info.address);
    report.SetByte(37, 0);  // this address is sent without its family
    if (info.road >= Road::kRelay) report.Set(524, info.address);
  }
  report.SetByte(52, info.router);
  report.SetByte(53, kit_->outside().router());
  report.SetByte(54, kKinds[static_cast<int>(info.road)]);
  report.Set(56, result);
  report.Set(60, info.version);
  report.Set(64, kKitVersion);
  report.Set(68, link_->id());
  report.Set(76, kit_->LocalAddresses());
  kit_->outside().Write(report, 140, 460);
  if (punch_) {
    report.Set(268, HomeAddresses(*punch_));
    report.Set(332, OutsideAddresses(*punch_));
    for (size_t i = 0; i < 32; ++i) report.SetByte(492 + i, punch_->Byte(260 + i));
  }
  const auto time = std::chrono::duration_cast<milliseconds>(Clock::now() - start_);
  report.Set(540, time.count());
  return report;
}

// Reports success to an older server. Older servers get no other reports, and only one of them gets
// this one: the relay, or the first server that has answered. Fields of the message, by byte
// offset:
//   16  uid of the device
//   36  address that session messages are sent to
//   52  u8 type of the device's router; at 53, type of this side's router
//   54  u8 type of the route: 0 P2P, 1 relay, 2 LAN
void Rendezvous::ReportToOldServer() {
  const Link::Info info = link_->info();
  const bool hasOldTcpRelay = info.road == Road::kTcpRelay && info.relayProtocol < kReportServer;
  const auto hasAnswered = [](const Server& one) { return one.version != 0; };
  const auto first = std::ranges::find_if(servers_.all(), hasAnswered);
  if (!hasOldTcpRelay && (first == servers_.all().end() || first->version >= kReportServer)) return;
  Message report(MSG_CONNECT_SUCCESS, kToServer, 56);
  report.Set(16, link_->uid());
  report.Set(36, info.address);
  report.SetByte(37, 0);
  report.SetByte(52, info.router);
  report.SetByte(53, kit_->outside().router());
  report.SetByte(54, info.road == Road::kLan ? 2 : info.road == Road::kP2p ? 0 : 1);
  if (hasOldTcpRelay) {
    link_->SendToTcpRelay(report);
  } else {
    kit_->Send(report, info.road == Road::kRelay ? info.address : first->address);
  }
}

}  // namespace uidl
