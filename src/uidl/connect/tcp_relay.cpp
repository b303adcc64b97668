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

constexpr seconds kDenialTime{2};  // after a denial, how long another master may still name servers

}  // namespace

TcpRelay::TcpRelay(std::shared_ptr<Kit> kit, std::shared_ptr<const Masters> masters,
                   std::shared_ptr<Link> link, const TcpRelayOptions& options)
    : kit_(std::move(kit)),
      masters_(std::move(masters)),
      link_(std::move(link)),
      options_(options),
      servers_(link_->uid(), link_->id(), options.wakesDevices) {
  // Query each master on another port, since the network may block some ports.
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
  return servers_.all().empty() && denied_ != Clock::time_point() &&
         Clock::now() - denied_ >= kDenialTime;
}

// Once a server has the device online, the others' answers no longer count: they may not know yet
// that the device is awake.
int TcpRelay::failure() const {
  const std::lock_guard lock(mutex_);
  return knowsDevice_ ? 0 : servers_.failure(Clock::now());
}

int TcpRelay::WhatIsMissing() const {
  if (!hasMaster_) return UIDL_ER_TCP_MASTERS_SILENT;
  if (knowsDevice_) return hasReachedLimit_ ? UIDL_ER_RELAY_LIMIT : UIDL_ER_NO_ROAD;
  const std::lock_guard lock(mutex_);
  if (servers_.all().empty() && denied_ != Clock::time_point()) return UIDL_ER_DEVICE_DENIED;
  if (!hasServers_) return UIDL_ER_SERVERS_SILENT;
  const int failure = servers_.failure(Clock::now());
  return failure != 0 ? failure : UIDL_ER_DEVICE_OFFLINE;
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

// Masters and servers listen on the same TCP ports. The servers are contacted on the port on which
// this master has answered, since the network doesn't block this port.
void TcpRelay::AskMaster(TcpStream& master) {
  const auto answer =
      Ask(master, MakeDeviceQuery(link_->uid()),
          {MSG_QUERY_DEVICE5_R, MSG_QUERY_DEVICE4_R, MSG_QUERY_DEVICE2_R, MSG_DEVICE_DENIED},
          seconds(1));
  if (!answer) return;
  const NamedServers named = HearMaster(*kit_, link_->uid(), *answer, options_.needsAdvance);
  hasMaster_ = true;
  if (answer->command() == MSG_DEVICE_DENIED) {
    const std::lock_guard lock(mutex_);
    if (denied_ == Clock::time_point()) denied_ = Clock::now();
    return;
  }
  if (named.failure == UIDL_ER_DEVICE_DENIED) return link_->Refuse(named.failure);
  for (sockaddr_in server : named.addresses) {
    server.sin_port = master.address().sin_port;
    std::unique_lock lock(mutex_);
    const bool isNew = servers_.Add(server, Clock::now());
    lock.unlock();
    if (isNew) Start(&TcpRelay::AskServer, server);
  }
}

void TcpRelay::AskServer(TcpStream& server) {
  hasServers_ = true;
  const auto device = AskForDevice(server);
  if (!device) return;
  knowsDevice_ = true;
  if (options_.onlyLooks) return link_->WakeOpener();
  link_->SetPeer(device->Number(56), 0, device->Byte(52));
  const bool isOld = IsOldDevice(*device);
  const auto end = Clock::now() + kAnswerLimit;
  while (IsWanted(server) && Clock::now() < end) {
    if (HasRelay() || (isOld && kit_->Reaches(link_->uid()))) {
      server.Read(Clock::now() + kPeriod);
      continue;
    }
    const Message request =
        WithEntry(server, [&](const auto& entry) { return servers_.RelayRequest(entry, isOld); });
    const auto answer = Ask(server, request, {MSG_RLY_REQUEST_R, MSG_RLY_REQUEST_R2}, kPeriod);
    if (!answer) return;
    const int refusal =
        WithEntry(server, [&](auto& entry) { return servers_.OnRelayAnswer(*answer, entry); });
    if (refusal == UIDL_ER_RELAY_LIMIT) {
      hasReachedLimit_ = true;
    } else if (refusal != 0) {
      return link_->Refuse(refusal);
    }
    if (!WithEntry(server, [](const auto& entry) { return entry.isChosen; })) {
      server.Read(Clock::now() + kPeriod);
      continue;
    }
    if (isOld) link_->SetOldPeer();
    link_->ExpectAnswer(Road::kTcpRelay);
    const uint8_t router = kit_->outside().router();
    const Message begin = WithEntry(
        server, [&](const auto& entry) { return servers_.RelayStart(entry, isOld, router); });
    auto start = Ask(server, begin, {MSG_RLY_SESSION_START}, kPeriod);
    if (!start) {
      WithEntry(server, [](auto& entry) { entry.relays = entry.isChosen = false; });
      return;
    }
    return PassOn(std::move(start), server, end);
  }
}

// Passes the relay's messages to the endpoint while the session uses this relay. Until the given
// time, messages are passed on even if the session doesn't use the relay yet.
void TcpRelay::PassOn(std::optional<Message> message, TcpStream& relay, Clock::time_point end) {
  const std::shared_ptr<TcpStream> carrier = Find(relay);
  while (message || (!relay.hasEnded() && (link_->Uses(relay) || Clock::now() < end))) {
    if (message) kit_->Post(std::move(*message), {carrier, relay.address()});
    message = relay.Read(Clock::now() + kPeriod);
  }
}

// Keeps asking a server until it has the device online, and returns that answer. A server that
// doesn't know the device is asked again as well, since the device may still log in there.
std::optional<Message> TcpRelay::AskForDevice(TcpStream& server) {
  const std::shared_ptr<TcpStream> stream = Find(server);
  const auto end = Clock::now() + kAnswerLimit;
  while (IsWanted(server) && Clock::now() < end) {
    const Message question =
        WithEntry(server, [&](const auto& entry) { return servers_.Question(entry); });
    const auto answer = Ask(server, question,
                            {MSG_PRECHECK_R, MSG_PRECHECK2_R, MSG_PRECHECK_ERR,
                             MSG_PRECHECK_SLEEPING, MSG_PRECHECK_UNKNOWN},
                            seconds(1));
    if (!answer) break;
    bool isOnLine = false;
    const int refusal = WithEntry(server, [&](auto& entry) {
      const int refusal = servers_.OnDeviceAnswer(*answer, entry, Clock::now());
      const bool wantsReport = refusal == 0 && entry.version >= kReportServer;
      if (wantsReport && !options_.onlyLooks) wantReport_.insert(stream);
      isOnLine = entry.answer == DeviceServers::Server::kKnowsDevice;
      return refusal;
    });
    if (refusal != 0) {
      link_->Refuse(refusal);
      break;
    }
    if (isOnLine) return answer;
    server.Read(Clock::now() + seconds(1));
  }
  return std::nullopt;
}

bool TcpRelay::HasRelay() const {
  const std::lock_guard lock(mutex_);
  return servers_.HasRelay();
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
      if (message->command() == MSG_PRECHECK_ERR && ReadRefusal(*message) == 0) continue;
      if (std::ranges::find(answers, message->command()) != answers.end()) return message;
    }
  }
  return std::nullopt;
}

}  // namespace uidl
