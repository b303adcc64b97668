#include "uidl/connect/tcp_relay.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"
#include "uidl.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectLimit{5};
constexpr seconds kAnswerLimit{60};
constexpr seconds kPeriod{2};

// To answer, since the first one did.
bool HaveOthersHadTime(Clock::time_point first) {
  constexpr seconds kAnswerTime{2};
  return first != Clock::time_point() && Clock::now() - first >= kAnswerTime;
}

}  // namespace

TcpRelay::TcpRelay(std::shared_ptr<Kit> kit, std::shared_ptr<const Masters> masters,
                   std::shared_ptr<Link> link, const TcpRelayOptions& options)
    : kit_(std::move(kit)),
      masters_(std::move(masters)),
      link_(std::move(link)),
      options_(options) {
  // Which port a network lets through has to be tried; each master is asked on one.
  const std::vector<uint16_t>& ports = kit_->options().masterTcpPorts;
  const std::vector<sockaddr_in> addresses = masters_->addresses();
  for (size_t i = 0; i < std::min(addresses.size(), ports.size()); ++i) {
    sockaddr_in master = addresses[i];
    master.sin_port = htons(ports[i]);
    Start(&TcpRelay::AskMaster, master);
  }
}

TcpRelay::~TcpRelay() {
  Stop();
  std::vector<std::thread> threads;
  {
    const std::lock_guard lock(mutex_);
    threads.swap(threads_);
  }
  for (std::thread& thread : threads) thread.join();
}

void TcpRelay::Stop() {
  const std::lock_guard lock(mutex_);
  stop_ = true;
  for (const auto& stream : streams_) stream->End();
}

bool TcpRelay::Carries(const Link& link) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(streams_, [&](const auto& stream) { return link.Uses(*stream); });
}

void TcpRelay::Report(const Message& report) {
  const std::lock_guard lock(mutex_);
  for (const auto& server : std::exchange(wantReport_, {})) {
    server->Send(report);
    if (!link_->Uses(*server)) server->End();
  }
}

bool TcpRelay::isDenied() const {
  const std::lock_guard lock(mutex_);
  return servers_.empty() && HaveOthersHadTime(denied_);
}

// A server may not have heard yet that the device is awake.
int TcpRelay::failure() const {
  const std::lock_guard lock(mutex_);
  if (knowsDevice_ || servers_.empty()) return 0;
  if (IsUnknown()) return UIDL_ER_UNKNOWN_DEVICE;
  return HaveOthersHadTime(asleep_) ? UIDL_ER_DEVICE_ASLEEP : 0;
}

int TcpRelay::WhatIsMissing() const {
  if (!hasMaster_) return UIDL_ER_TCP_MASTERS_SILENT;
  if (knowsDevice_) return hasReachedLimit_ ? UIDL_ER_RELAY_LIMIT : UIDL_ER_NO_ROAD;
  const std::lock_guard lock(mutex_);
  if (servers_.empty() && denied_ != Clock::time_point()) return UIDL_ER_DEVICE_DENIED;
  if (!hasServers_) return UIDL_ER_SERVERS_SILENT;
  if (IsUnknown()) return UIDL_ER_UNKNOWN_DEVICE;
  return asleep_ == Clock::time_point() ? UIDL_ER_DEVICE_OFFLINE : UIDL_ER_DEVICE_ASLEEP;
}

bool TcpRelay::IsUnknown() const {
  return std::ranges::all_of(servers_, &Server::lacksDevice);
}

void TcpRelay::Start(Conversation talk, const sockaddr_in& address) {
  const std::lock_guard lock(mutex_);
  if (stop_) return;
  ++running_;
  std::thread thread;
  const bool runs = base::StartThread(thread, "uidl_tcp", [this, talk, address] {
    if (const auto stream = TcpStream::Connect(address, kConnectLimit, stop_)) {
      {
        const std::lock_guard lock(mutex_);
        streams_.push_back(stream);
        if (stop_) stream->End();
      }
      (this->*talk)(*stream);
      const std::lock_guard lock(mutex_);
      if (!wantReport_.contains(stream) && !link_->Uses(*stream)) stream->End();
    }
    --running_;
  });
  if (runs) {
    threads_.push_back(std::move(thread));
  } else {
    --running_;
  }
}

// Masters and servers listen on the same port.
void TcpRelay::AskMaster(TcpStream& master) {
  const auto answer =
      Ask(master, MakeDeviceQuery(link_->uid()),
          {MSG_QUERY_DEVICE5_R, MSG_QUERY_DEVICE4_R, MSG_QUERY_DEVICE2_R, MSG_DEVICE_DENIED},
          seconds(1));
  if (!answer) return;
  const MasterAnswer known = ReadMasterAnswer(*answer);
  hasMaster_ = true;
  if (answer->command() == MSG_DEVICE_DENIED) {
    const std::lock_guard lock(mutex_);
    if (denied_ == Clock::time_point()) denied_ = Clock::now();
    return;
  }
  if (options_.needsAdvance && known.lacksAdvance) return link_->Refuse(UIDL_ER_DEVICE_DENIED);
  if (known.servers.empty()) return;
  kit_->knownDevices().Add(link_->uid(), known.ids, known.servers);
  for (sockaddr_in server : known.servers) {
    server.sin_port = master.address().sin_port;
    if (IsNew(server)) Start(&TcpRelay::AskServer, server);
  }
}

bool TcpRelay::IsNew(const sockaddr_in& server) {
  const auto isIt = [&](const Server& other) { return IsSame(server, other.address); };
  const std::lock_guard lock(mutex_);
  if (std::ranges::any_of(servers_, isIt)) return false;
  servers_.push_back({server});
  return true;
}

void TcpRelay::AskServer(TcpStream& server) {
  hasServers_ = true;
  const auto device = AskForDevice(server);
  if (!device) return;
  knowsDevice_ = true;
  if (options_.onlyLooks) return link_->WakeOpener();
  link_->SetPeer(device->Number(56), 0, device->Byte(52));
  const bool isOld = IsOldDevice(*device);
  const std::string& uid = link_->uid();
  const auto end = Clock::now() + kAnswerLimit;
  while (IsWanted(server) && Clock::now() < end) {
    if (hasRelay_ || (isOld && kit_->Reaches(uid))) {
      server.Read(Clock::now() + kPeriod);
      continue;
    }
    const auto answer = AskForRelay(server, *device);
    if (!answer) return;
    const int32_t result = ReadServerResult(*answer);
    if (result == kDeviceIsFull) return link_->Refuse(UIDL_ER_DEVICE_FULL);
    if (result == kServerRefuses) return link_->Refuse(UIDL_ER_REFUSED_BY_SERVER);
    if (result == kRelayLimit) hasReachedLimit_ = true;
    if (result != 0 || hasRelay_.exchange(true)) {
      server.Read(Clock::now() + kPeriod);
      continue;
    }
    if (isOld) link_->SetOldPeer();
    link_->ExpectAnswer(Road::kTcpRelay);
    auto start = Ask(server,
                     isOld ? MakeQuestion(MSG_RLY_SESSION_INFO_REQUEST, uid)
                           : MakeRelayStart(uid, link_->id(), kit_->outside().router(), true),
                     {MSG_RLY_SESSION_START}, kPeriod);
    if (!start) {
      hasRelay_ = false;
      return;
    }
    return PassOn(std::move(start), server, end);
  }
}

// Whatever the relay sends, for as long as the session takes this road; until then it may.
void TcpRelay::PassOn(std::optional<Message> message, TcpStream& relay, Clock::time_point end) {
  const std::shared_ptr<TcpStream> carrier = Find(relay);
  while (message || (!relay.hasEnded() && (link_->Uses(relay) || Clock::now() < end))) {
    if (message) kit_->Post(std::move(*message), {carrier, relay.address()});
    message = relay.Read(Clock::now() + kPeriod);
  }
}

// Goes on where the device isn't known or sleeps: it may log in to this server yet.
std::optional<Message> TcpRelay::AskForDevice(TcpStream& server) {
  Message question = MakeQuestion(MSG_PRECHECK, link_->uid());
  const auto end = Clock::now() + kAnswerLimit;
  while (IsWanted(server) && Clock::now() < end) {
    const auto answer = Ask(server, question,
                            {MSG_PRECHECK_R, MSG_PRECHECK2_R, MSG_PRECHECK_ERR,
                             MSG_PRECHECK_SLEEPING, MSG_PRECHECK_UNKNOWN},
                            seconds(1));
    if (!answer) break;
    if (answer->command() == MSG_PRECHECK_ERR) {
      link_->Refuse(UIDL_ER_REFUSED_BY_SERVER);
      break;
    }
    OnAnswer(server, *answer);
    const bool isAsleep = answer->command() == MSG_PRECHECK_SLEEPING;
    if (!isAsleep && answer->command() != MSG_PRECHECK_UNKNOWN) return answer;
    if (isAsleep && options_.wakesDevices) question = MakeWakingQuestion(link_->uid());
    server.Read(Clock::now() + seconds(1));
  }
  return std::nullopt;
}

void TcpRelay::OnAnswer(const TcpStream& server, const Message& answer) {
  const std::shared_ptr<TcpStream> stream = Find(server);
  const auto isIt = [&](const Server& one) { return IsSame(one.address, server.address()); };
  const std::lock_guard lock(mutex_);
  if (answer.Byte(2) >= kReportServer && !options_.onlyLooks) wantReport_.insert(stream);
  std::ranges::find_if(servers_, isIt)->lacksDevice = answer.command() == MSG_PRECHECK_UNKNOWN;
  const bool isAsleep = answer.command() == MSG_PRECHECK_SLEEPING && !options_.wakesDevices;
  if (isAsleep && asleep_ == Clock::time_point()) asleep_ = Clock::now();
}

std::optional<Message> TcpRelay::AskForRelay(TcpStream& server, const Message& device) {
  constexpr uint8_t kWakingRelay = 20;
  const std::string& uid = link_->uid();
  if (IsOldDevice(device)) {
    return Ask(server, MakeQuestion(MSG_RLY_REQUEST, uid), {MSG_RLY_REQUEST_R}, kPeriod);
  }
  const bool wakes = options_.wakesDevices && device.Byte(2) >= kWakingRelay;
  return Ask(server,
             wakes ? MakeWakingRelayRequest(uid, link_->id()) : MakeRelayRequest(uid, link_->id()),
             {MSG_RLY_REQUEST_R, MSG_RLY_REQUEST_R2}, kPeriod);
}

bool TcpRelay::IsWanted(const TcpStream& stream) const {
  return !stop_ && !stream.hasEnded() && link_->status() == kInvalidSession;
}

std::shared_ptr<TcpStream> TcpRelay::Find(const TcpStream& stream) const {
  const std::lock_guard lock(mutex_);
  return *std::ranges::find(streams_, &stream, &std::shared_ptr<TcpStream>::get);
}

std::optional<Message> TcpRelay::Ask(TcpStream& stream, const Message& question,
                                     std::initializer_list<Command> answers, milliseconds period) {
  const auto end = Clock::now() + kAnswerLimit;
  while (!stop_ && Clock::now() < end) {
    if (!stream.Send(question)) break;
    const auto next = Clock::now() + period;
    while (auto message = stream.Read(next)) {
      const bool mayPass =
          message->command() == MSG_PRECHECK_ERR && ReadServerResult(*message) != kServerRefuses;
      if (mayPass) continue;
      if (std::ranges::find(answers, message->command()) != answers.end()) return message;
    }
  }
  return std::nullopt;
}

}  // namespace uidl
