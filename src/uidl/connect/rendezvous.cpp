#include "uidl/connect/rendezvous.h"

#include <algorithm>
#include <utility>

#include "uidl.h"
#include "uidl/link/hole_punching.h"

namespace uidl {
namespace {

using std::chrono::seconds;

// The first protocol version of servers that accept a list of this side's public addresses.
constexpr uint8_t kFirstAddressProtocol = 11;

// How long each step before hole punching and relays may take.
constexpr seconds kStepTimeout{60};
// Returned by RunCurrentStep when nothing is left to do.
constexpr std::chrono::hours kNever{24 * 365};
// How long to wait for other master servers after one has refused to name the device's servers.
constexpr seconds kDenialGracePeriod{1};
constexpr milliseconds kQueryInterval{500};

}  // namespace

Rendezvous::Rendezvous(std::shared_ptr<Endpoint> endpoint, std::shared_ptr<Link> link,
                       std::shared_ptr<const MasterAddresses> masters, const Options& options,
                       PortSearch& portSearch, LanSearch& lanSearch)
    : endpoint_(std::move(endpoint)),
      link_(std::move(link)),
      masters_(std::move(masters)),
      options_(options),
      portSearch_(portSearch),
      lanSearch_(lanSearch),
      servers_(link_->uid(), link_->id(),
               options_.connectOptions.wakesDevices && !options_.onlyChecksPresence) {}

Message Rendezvous::SendResultReport(int result) {
  const std::lock_guard lock(mutex_);
  publicAddressUse_.reset();
  const Message report = MakeResultReport(result);
  if (!options_.onlyChecksPresence) {
    for (const Server& server : servers_.servers()) {
      if (server.protocolVersion >= kFirstReportProtocol) endpoint_->Send(report, server.address);
    }
    if (result == 0) ReportSuccessToOldServer();
  }
  if (result != 0 || options_.onlyChecksPresence || step_ != Step::kOpenRoutes)
    step_ = Step::kEnded;
  return report;
}

void Rendezvous::SendToServers(const Message& message) const {
  const std::lock_guard lock(mutex_);
  for (const Server& server : servers_.servers()) endpoint_->Send(message, server.address);
}

bool Rendezvous::KnowsDeviceServers() const {
  const std::lock_guard lock(mutex_);
  return !servers_.servers().empty();
}

bool Rendezvous::HasWaitedForRelays(milliseconds duration) const {
  const std::lock_guard lock(mutex_);
  return firstRelayRequestTime_ <= Clock::now() - duration;
}

int Rendezvous::GetErrorForMissingRoute() const {
  const std::lock_guard lock(mutex_);
  switch (step_) {
    case Step::kFindMasters:
      return UIDL_ER_NO_MASTERS;
    case Step::kQueryMasters:
      return UIDL_ER_SERVERS_SILENT;
    case Step::kGreetServers:
      return UIDL_ER_NO_HELLO;
    case Step::kQueryDevice:
      return servers_.IsDeviceAsleep(Clock::now()) ? UIDL_ER_DEVICE_ASLEEP : UIDL_ER_DEVICE_OFFLINE;
    case Step::kOpenRoutes:
    case Step::kEnded:
      break;
  }
  return UIDL_ER_NO_ROAD;
}

bool Rendezvous::AcceptsMessage(const Message& message) const {
  const auto isForThisDevice = [&] { return message.Text(16, kUidLength) == link_->uid(); };
  switch (message.command()) {
    case MSG_HELLO_R:
    case MSG_HELLO_R_BLOCKED:
    case MSG_DIAG_HELLO_R:
    case MSG_DIAG_HELLO_R_BLOCKED:
      return true;
    case MSG_P2P_PUNCH_TO:
    case MSG_RLY_REQUEST_R:
      if (!message.SessionId()) return link_->usesShortSessionId() && isForThisDevice();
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
      return isForThisDevice();
    default:
      return false;
  }
}

void Rendezvous::OnMessage(const Message& message, const Peer& from) {
  const std::lock_guard lock(mutex_);
  if (step_ == Step::kEnded) return;
  if (message.command() == MSG_P2P_PUNCH_TO) return TryDeviceAddresses(message);
  // Accept messages only from the device's servers, and from master servers that were queried. A
  // host can be both.
  const auto isIt = [&](const sockaddr_in& master) { return IsSameAddress(master, from.address); };
  const bool isFromMaster =
      step_ != Step::kFindMasters && std::ranges::any_of(masters_->addresses(), isIt);
  Server* server = servers_.FindServer(from.address);
  if (!server && !isFromMaster) return;
  switch (message.command()) {
    case MSG_DEVICE_DENIED:
      isDenied_ = true;
      return;
    case MSG_QUERY_DEVICE2_BLOCKED:
    case MSG_QUERY_DEVICE4_BLOCKED:
    case MSG_QUERY_DEVICE5_BLOCKED:
      return endpoint_->publicAddresses().SetDatagramsBlocked();
    case MSG_QUERY_DEVICE2_R:
    case MSG_QUERY_DEVICE4_R:
    case MSG_QUERY_DEVICE5_R:
      return AddListedServers(message);
    default:
      if (server) DispatchServerAnswer(message, *server);
      return;
  }
}

// Adds the servers that a master server has named. Master servers can name different servers, and a
// late answer can arrive when the previously named servers are already in use.
void Rendezvous::AddListedServers(const Message& masterAnswer) {
  const ServerListResult named = StoreListedServers(*endpoint_, link_->uid(), masterAnswer,
                                                    options_.connectOptions.requiresAdvanceMode);
  endpoint_->publicAddresses().AddAddress(named.publicAddress);
  if (named.error == UIDL_ER_DEVICE_DENIED) failureCode_ = named.error;
  if (named.addresses.empty()) return;
  const size_t knownCount = servers_.servers().size();
  for (const sockaddr_in& address : named.addresses) servers_.AddServer(address, Clock::now());
  std::vector<sockaddr_in> addresses;  // the servers that the master servers have named so far
  for (const Server& server : servers_.servers()) addresses.push_back(server.address);
  endpoint_->knownDevices().AddDevice(link_->uid(), {}, std::move(addresses));
  if (servers_.servers().size() == knownCount) return;
  if (step_ == Step::kQueryMasters) return EnterStep(Step::kGreetServers);
  if (step_ == Step::kGreetServers) return;
  for (size_t i = knownCount; i < servers_.servers().size(); ++i)
    SendPresenceQuery(servers_.servers()[i]);
  nextQueryTime_ = Clock::now() + kQueryInterval;
}

void Rendezvous::DispatchServerAnswer(const Message& message, Server& server) {
  switch (message.command()) {
    case MSG_HELLO_R_BLOCKED:
    case MSG_DIAG_HELLO_R_BLOCKED:
      endpoint_->publicAddresses().SetDatagramsBlocked();
      break;
    case MSG_HELLO_R:
    case MSG_DIAG_HELLO_R:
      endpoint_->publicAddresses().AddAddress(message.Address(16));
      break;
    case MSG_RLY_REQUEST_R:
    case MSG_RLY_REQUEST_R2:
      return HandleRelayAnswer(message, server);
    default:
      return HandlePresenceAnswer(message, server);
  }
  server.protocolVersion = message.Byte(2);
  if (step_ == Step::kGreetServers) EnterStep(Step::kQueryDevice);
}

void Rendezvous::HandlePresenceAnswer(const Message& message, Server& server) {
  const auto now = Clock::now();
  if (const int refusal = servers_.StorePresenceOrGetError(message, server, now))
    failureCode_ = refusal;
  if (message.command() == MSG_PRECHECK_ERR) return;
  if (server.answer == Server::kDeviceOnline && step_ == Step::kQueryDevice) {
    firstServerWithDevice_ = server.address;
    OnDeviceOnline(message);
  }
  UpdateFailureCode(now);
}

// Called when a server first reports that the device is online. The message has the type of the
// device's router (u8) at offset 52, and the device's library version (u32) at offset 56.
void Rendezvous::OnDeviceOnline(const Message& message) {
  isDeviceOnline_ = true;
  isOldDevice_ = RequiresShortSessionId(message);
  deviceRouter_ = message.Byte(52);
  if (options_.onlyChecksPresence) return link_->WakeConnectHandler();
  link_->SetPeerInfo(message.Number32(56), 0, deviceRouter_);
  if (isOldDevice_) link_->UseShortSessionId();
  EnterStep(Step::kOpenRoutes);
}

// Ends the attempt early if the servers' answers show that the device can't be reached.
void Rendezvous::UpdateFailureCode(Clock::time_point now) {
  const int failure = servers_.failureCode(now);
  if (failure == UIDL_ER_DEVICE_ASLEEP && link_->info().route != RouteKind::kNone) return;
  if (failure != 0) failureCode_ = failure;
}

void Rendezvous::HandleRelayAnswer(const Message& message, Server& server) {
  const bool hadRelay = servers_.HasChosenRelay();
  const int refusal = servers_.ChooseRelayOrGetError(message, server);
  // If this server has reached its relay limit, another server may still accept the request.
  if (refusal == UIDL_ER_RELAY_LIMIT && !hadRelay) return;
  if (refusal != 0) failureCode_ = refusal;
  if (!hadRelay && servers_.HasChosenRelay()) RequestRelay();
}

// Handles a punch request, in which a server sends the device's addresses. The device receives this
// side's addresses, and both sides then send punch messages to each other. Longer requests also
// contain the type of the device's router (u32) at offset 128.
void Rendezvous::TryDeviceAddresses(const Message& punchRequest) {
  if (link_->info().route < RouteKind::kRelay) return;
  if (const uint8_t router = punchRequest.Byte(128)) deviceRouter_ = router;
  const bool isFirst = !punchRequest_;
  punchRequest_ = punchRequest;
  if (searchesPorts_) portSearch_.AddAddresses(ReadPublicAddresses(punchRequest));
  PunchHolesToListedAddresses(*link_, punchRequest);
  if (!isFirst || !link_->options().usesLan) return;
  lanSearch_.SetDeviceAddresses(ReadLocalAddresses(punchRequest));
  lanSearch_.SendLanSearch();
}

Clock::time_point Rendezvous::RunDueTasks(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  if (failureCode_ != 0) step_ = Step::kEnded;
  if (step_ == Step::kEnded) return Clock::time_point::max();
  if (step_ != Step::kOpenRoutes && now - stepStart_ >= kStepTimeout) hasTimedOut_ = true;
  if (now >= nextStepTime_) nextStepTime_ = now + RunCurrentStep(now);
  return hasTimedOut_ || step_ == Step::kOpenRoutes
             ? nextStepTime_
             : std::min(nextStepTime_, stepStart_ + kStepTimeout);
}

void Rendezvous::EnterStep(Step step) {
  step_ = step;
  stepStart_ = Clock::now();
  nextStepTime_ = stepStart_ + RunCurrentStep(stepStart_);
  endpoint_->ScheduleHandler(*this, nextStepTime_);
}

milliseconds Rendezvous::RunCurrentStep(Clock::time_point now) {
  switch (step_) {
    case Step::kFindMasters:
      if (!masters_->areAddressesReady()) return milliseconds(50);
      if (options_.connectOptions.usesOnlyTcpRelays) {
        step_ = Step::kEnded;
        return kNever;
      }
      if (masters_->addresses().empty()) {
        hasTimedOut_ = true;
        return kNever;
      }
      step_ = Step::kQueryMasters;
      stepStart_ = now;
      [[fallthrough]];
    case Step::kQueryMasters:
      if (isDenied_ && now - stepStart_ >= kDenialGracePeriod) {
        failureCode_ = UIDL_ER_DEVICE_DENIED;
        step_ = Step::kEnded;
        return kNever;
      }
      for (const sockaddr_in& master : masters_->addresses()) {
        endpoint_->Send(MakeDeviceQuery(link_->uid()), master);
      }
      return milliseconds(500);
    case Step::kGreetServers:
      for (const Server& server : servers_.servers())
        endpoint_->Send(MakePublicAddressQuery(), server.address);
      return seconds(1);
    case Step::kQueryDevice:
      for (const Server& server : servers_.servers()) SendPresenceQuery(server);
      UpdateFailureCode(now);
      return kQueryInterval;
    case Step::kOpenRoutes:
      return OpenRoutes(now);
    case Step::kEnded:
      break;
  }
  return kNever;
}

// Asks a server whether the device is online.
void Rendezvous::SendPresenceQuery(const Server& server) {
  endpoint_->Send(servers_.MakePresenceQuery(server), server.address);
}

// Returns how long to try hole punching. If both routers use a different public port for each
// destination, it rarely succeeds and is tried only briefly. Returns 0 if trying it would only
// delay the relay.
milliseconds Rendezvous::HolePunchingDuration() const {
  const ConnectTimeouts& limits = options_.timeouts;
  const int routerSum = endpoint_->publicAddresses().routerType() + deviceRouter_;
  if (deviceRouter_ == kOnlyTcp ||
      (RequestsRelaysAfterHolePunching() && routerSum > 2 * kKeepsPort)) {
    return milliseconds(0);
  }
  if (routerSum == 2 * kChangesPort) return std::min(limits.p2p, milliseconds(400));
  return RequestsRelaysAfterHolePunching() ? std::min(limits.p2p, limits.p2pBeforeRelay)
                                           : limits.p2p;
}

bool Rendezvous::ExactlyOneRouterChangesPorts() const {
  return endpoint_->publicAddresses().routerType() + deviceRouter_ == kKeepsPort + kChangesPort;
}

// Returns the time between two requests for hole punching. It is shorter if each request goes to
// only one server, so that all servers soon receive a request.
milliseconds Rendezvous::HolePunchRequestInterval() const {
  constexpr size_t kManyServers = 4;
  const bool usesOneServer =
      options_.connectOptions.usesOneServerAtATime && !ExactlyOneRouterChangesPorts();
  if (punchRequest_) return milliseconds(usesOneServer ? 200 : 1000);
  return milliseconds(usesOneServer && servers_.servers().size() >= kManyServers ? 50 : 200);
}

milliseconds Rendezvous::OpenRoutes(Clock::time_point now) {
  constexpr milliseconds kCheckInterval{50};
  constexpr milliseconds kRelayRequestInterval{500};

  if (now >= nextQueryTime_ && servers_.IsWaitingForAnswers(now)) {
    nextQueryTime_ = now + kQueryInterval;
    for (const Server& server : servers_.servers()) {
      if (server.answer == Server::kNoAnswer) SendPresenceQuery(server);
    }
  }
  const RouteKind route = link_->info().route;
  const auto elapsed = now - stepStart_;
  const milliseconds punchingTime = HolePunchingDuration();
  const milliseconds relayStart =
      RequestsRelaysAfterHolePunching() ? punchingTime : milliseconds(0);
  const bool mayPunch = elapsed < punchingTime;
  const bool mayRelay = route == RouteKind::kNone && elapsed >= relayStart &&
                        elapsed < relayStart + options_.timeouts.relay;
  if (route < RouteKind::kRelay || (!mayPunch && !mayRelay)) {
    if (route == RouteKind::kNone) failureCode_ = UIDL_ER_NO_ROAD;
    portSearch_.StopHolePunching();
    step_ = Step::kEnded;
    return kNever;
  }
  if (route == RouteKind::kNone) UpdateFailureCode(now);
  if (punchRequest_ && !searchesPorts_) TryPunchingManyPorts();
  if (mayPunch && now >= nextPunchRequestTime_) {
    nextPunchRequestTime_ = now + HolePunchRequestInterval();
    RequestHolePunching();
  }
  if (mayRelay && now >= nextRelayRequestTime_) {
    nextRelayRequestTime_ = now + kRelayRequestInterval;
    firstRelayRequestTime_ = std::min(firstRelayRequestTime_, now);
    RequestRelay();
  }
  return kCheckInterval;
}

// Starts to guess or offer ports if exactly one of the two routers uses a different public port for
// each destination. Called repeatedly, because the type of this side's router may become known
// later.
void Rendezvous::TryPunchingManyPorts() {
  if (!options_.connectOptions.sendsProbes || !ExactlyOneRouterChangesPorts()) return;
  searchesPorts_ = true;
  const Message punchMessage = MakeHolePunchMessage(*link_, MSG_KNOCK);
  if (deviceRouter_ == kChangesPort) {
    portSearch_.GuessPorts(ReadPublicAddresses(*punchRequest_), punchMessage);
  } else {
    portSearch_.OfferPorts(ReadPublicAddresses(*punchRequest_), punchMessage);
  }
}

void Rendezvous::RequestHolePunching() {
  std::vector<const Server*> usable;
  for (const Server& server : servers_.servers()) {
    if (isOldDevice_ || server.protocolVersion >= kFirstRandomIdProtocol) usable.push_back(&server);
  }
  if (usable.empty()) return;
  const Server* const first = servers_.FindServer(firstServerWithDevice_);
  if (ExactlyOneRouterChangesPorts() && std::ranges::count(usable, first) != 0) {
    // One side has to guess the public port of the other side, whose router uses a different port
    // for each destination. The guesses begin close to the port that the server has seen. Use only
    // one server, because each server sees a different port.
    usable = {first};
  } else if (options_.connectOptions.usesOneServerAtATime) {
    usable = {usable[nextServerIndex_++ % usable.size()]};
  }
  for (const Server* server : usable) RequestHolePunchingFrom(*server);
}

// Asks a server to arrange hole punching. Fields of the message, by byte offset:
//    16  uid of the device; nothing but zeros follows for older devices
//    36  four local addresses of this side
//   100  random id of the session
//   108  u32 type of this side's router
//   112  eight public addresses of this side; left out for older servers
//   240  a u32 for each public address: 1 if its port has changed; left out for older servers
void Rendezvous::RequestHolePunchingFrom(const Server& server) {
  const bool isLong = server.protocolVersion >= kFirstAddressProtocol;
  Message request(MSG_P2P_REQUEST, kToPunchingServer, isOldDevice_ ? 52 : isLong ? 288 : 112);
  request.SetText(16, link_->uid());
  if (!isOldDevice_) {
    if (link_->options().usesLan) request.SetAddresses(36, endpoint_->LocalAddresses());
    request.SetId(100, link_->id());
    request.SetNumber32(108, endpoint_->publicAddresses().routerType());
    if (isLong) endpoint_->publicAddresses().WriteAddressesTo(request, 112, 240);
  }
  endpoint_->Send(request, server.address);
  if (options_.connectOptions.sendsProbes &&
      endpoint_->publicAddresses().routerType() != kChangesPort) {
    const auto isOther = [&](const Server& one) {
      return !IsSameAddress(one.address, server.address);
    };
    const auto other = std::ranges::find_if(servers_.servers(), isOther);
    const uint16_t port = other == servers_.servers().end() ? 0 : ntohs(other->address.sin_port);
    endpoint_->Send(request, GetRouterTestAddress(server.address, port, extraPortCount_++));
  }
}

void Rendezvous::RequestRelay() {
  // An older device can't distinguish two sessions of this client behind a relay. Don't request a
  // relay if this client already has a session with the device.
  if (isOldDevice_ && endpoint_->IsConnectedTo(link_->uid())) return;
  link_->StartRoundTripMeasurement(RouteKind::kRelay);
  for (const Server& server : servers_.servers()) {
    if (server.canRelay) {
      // An older device reserves a session for each request, so ask only the chosen relay.
      if (isOldDevice_ && !server.isChosenRelay) continue;
      endpoint_->Send(servers_.MakeRelayStartMessage(server, isOldDevice_,
                                                     endpoint_->publicAddresses().routerType()),
                      server.address);
    } else if (isOldDevice_ || server.protocolVersion >= kFirstRandomIdProtocol) {
      endpoint_->Send(servers_.MakeRelayRequest(server, isOldDevice_), server.address);
    }
  }
}

// Makes the report about the result of the attempt to connect. Fields of the message, by byte
// offset:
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
//   460  a u32 for each public address of this side: 1 if its port has changed
//   492  32 bytes from the punch request, returned unchanged
//   524  address of the relay
//   540  u32 duration of the attempt in milliseconds
Message Rendezvous::MakeResultReport(int result) const {
  constexpr uint8_t kRouteCodes[] = {2, 0, 1, 1, 0xFF};
  const Link::Info info = link_->info();
  Message report(MSG_CONNECT_RESULT, kToServer, 544);
  report.SetText(16, link_->uid());
  if (info.route != RouteKind::kNone) {
    report.SetAddress(36, info.destination);
    report.SetByte(37, 0);  // the servers expect this address without its address family
    if (info.route >= RouteKind::kRelay) report.SetAddress(524, info.destination);
  }
  report.SetByte(52, info.peerRouter);
  report.SetByte(53, endpoint_->publicAddresses().routerType());
  report.SetByte(54, kRouteCodes[static_cast<int>(info.route)]);
  report.SetNumber32(56, result);
  report.SetNumber32(60, info.peerVersion);
  report.SetNumber32(64, kLibraryVersion);
  report.SetId(68, link_->id());
  report.SetAddresses(76, endpoint_->LocalAddresses());
  endpoint_->publicAddresses().WriteAddressesTo(report, 140, 460);
  if (punchRequest_) {
    report.SetAddresses(268, ReadLocalAddresses(*punchRequest_));
    report.SetAddresses(332, ReadPublicAddresses(*punchRequest_));
    for (size_t i = 0; i < 32; ++i) report.SetByte(492 + i, punchRequest_->Byte(260 + i));
  }
  const auto time = std::chrono::duration_cast<milliseconds>(Clock::now() - start_);
  report.SetNumber32(540, time.count());
  return report;
}

// Reports success to one older server: to the session's relay, or to the first server that has
// answered if there is no relay. Older servers get no other reports. Fields of the message, by byte
// offset:
//   16  uid of the device
//   36  address that session messages are sent to
//   52  u8 type of the device's router; at 53, type of this side's router
//   54  u8 type of the route: 0 P2P, 1 relay, 2 LAN
void Rendezvous::ReportSuccessToOldServer() {
  const Link::Info info = link_->info();
  const bool hasOldTcpRelay =
      info.route == RouteKind::kTcpRelay && info.relayProtocol < kFirstReportProtocol;
  const auto hasAnswered = [](const Server& one) { return one.protocolVersion != 0; };
  const auto first = std::ranges::find_if(servers_.servers(), hasAnswered);
  if (!hasOldTcpRelay &&
      (first == servers_.servers().end() || first->protocolVersion >= kFirstReportProtocol))
    return;
  Message report(MSG_CONNECT_SUCCESS, kToServer, 56);
  report.SetText(16, link_->uid());
  report.SetAddress(36, info.destination);
  report.SetByte(37, 0);
  report.SetByte(52, info.peerRouter);
  report.SetByte(53, endpoint_->publicAddresses().routerType());
  report.SetByte(54, info.route == RouteKind::kLan ? 2 : info.route == RouteKind::kP2p ? 0 : 1);
  if (hasOldTcpRelay) {
    link_->SendToTcpRelay(report);
  } else {
    endpoint_->Send(report, info.route == RouteKind::kRelay ? info.destination : first->address);
  }
}

}  // namespace uidl
