#include "uidl/connect/tcp_relay.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"
#include "uidl.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectTimeout{5};
constexpr seconds kRequestInterval{2};

// How long to wait for other master servers after one has refused to name the device's servers.
constexpr seconds kDenialGracePeriod{2};

}  // namespace

TcpRelay::TcpRelay(std::shared_ptr<Endpoint> endpoint,
                   std::shared_ptr<const MasterAddresses> masters, std::shared_ptr<Link> link,
                   const TcpRelayOptions& options)
    : endpoint_(std::move(endpoint)),
      masters_(std::move(masters)),
      link_(std::move(link)),
      options_(options),
      servers_(link_->uid(), link_->id(), options.wakesDevices) {
  // Query each master server on a different port, since the network may block some ports.
  const std::vector<uint16_t>& ports = endpoint_->options().masterTcpPorts;
  const std::vector<sockaddr_in> addresses = masters_->addresses();
  for (size_t i = 0; i < std::min(addresses.size(), ports.size()); ++i) {
    sockaddr_in master = addresses[i];
    master.sin_port = htons(ports[i]);
    ConnectOnNewThread(&TcpRelay::QueryMasterServer, master);
  }
}

TcpRelay::~TcpRelay() {
  CloseConnections();
  std::vector<std::thread> threads;
  {
    const std::lock_guard lock(mutex_);
    threads.swap(threads_);
  }
  for (std::thread& thread : threads) thread.join();
}

void TcpRelay::CloseConnections() {
  const std::lock_guard lock(mutex_);
  stop_ = true;
  for (const auto& stream : streams_) stream->Close();
}

bool TcpRelay::IsUsedBy(const Link& link) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(streams_,
                             [&](const auto& stream) { return link.UsesTransport(*stream); });
}

void TcpRelay::SendResultReport(const Message& report) {
  const std::lock_guard lock(mutex_);
  for (const auto& server : std::exchange(reportStreams_, {})) {
    server->Send(report);
    if (!link_->UsesTransport(*server)) server->Close();
  }
}

bool TcpRelay::HaveMasterServersRefusedDevice() const {
  const std::lock_guard lock(mutex_);
  return servers_.servers().empty() && firstDenialTime_ != Clock::time_point() &&
         Clock::now() - firstDenialTime_ >= kDenialGracePeriod;
}

// Once a server has reported the device online, errors of other servers don't count. Those servers
// may not know yet that the device has woken up.
int TcpRelay::failureCode() const {
  const std::lock_guard lock(mutex_);
  return isDeviceOnline_ ? 0 : servers_.failureCode(Clock::now());
}

int TcpRelay::GetErrorForMissingRoute() const {
  if (!hasMasterAnswered_) return UIDL_ER_TCP_MASTERS_SILENT;
  if (isDeviceOnline_) return isRelayLimitReached_ ? UIDL_ER_RELAY_LIMIT : UIDL_ER_NO_ROAD;
  const std::lock_guard lock(mutex_);
  if (servers_.servers().empty() && firstDenialTime_ != Clock::time_point())
    return UIDL_ER_DEVICE_DENIED;
  if (!hasReachedServer_) return UIDL_ER_SERVERS_SILENT;
  const int failure = servers_.failureCode(Clock::now());
  return failure != 0 ? failure : UIDL_ER_DEVICE_OFFLINE;
}

void TcpRelay::ConnectOnNewThread(StreamHandler handler, const sockaddr_in& address) {
  const std::lock_guard lock(mutex_);
  if (stop_) return;
  ++runningThreads_;
  std::thread thread;
  const bool runs = base::StartThread(thread, "uidl_tcp", [this, handler, address] {
    if (const auto stream = TcpStream::Connect(address, kConnectTimeout, stop_)) {
      {
        const std::lock_guard lock(mutex_);
        streams_.push_back(stream);
        if (stop_) stream->Close();
      }
      (this->*handler)(*stream);
      const std::lock_guard lock(mutex_);
      if (!reportStreams_.contains(stream) && !link_->UsesTransport(*stream)) stream->Close();
    }
    --runningThreads_;
  });
  if (runs) {
    threads_.push_back(std::move(thread));
  } else {
    --runningThreads_;
  }
}

void TcpRelay::QueryMasterServer(TcpStream& master) {
  const auto answer = SendUntilAnswered(
      master, MakeDeviceQuery(link_->uid()),
      {MSG_QUERY_DEVICE5_R, MSG_QUERY_DEVICE4_R, MSG_QUERY_DEVICE2_R, MSG_DEVICE_DENIED},
      seconds(1));
  if (!answer) return;
  const ServerListResult named =
      StoreListedServers(*endpoint_, link_->uid(), *answer, options_.requiresAdvanceMode);
  hasMasterAnswered_ = true;
  if (answer->command() == MSG_DEVICE_DENIED) {
    const std::lock_guard lock(mutex_);
    if (firstDenialTime_ == Clock::time_point()) firstDenialTime_ = Clock::now();
    return;
  }
  if (named.error == UIDL_ER_DEVICE_DENIED) return link_->SetRefusalReason(named.error);
  for (sockaddr_in server : named.addresses) {
    // The network may block some ports. Use the port on which the master server has answered.
    server.sin_port = master.address().sin_port;
    std::unique_lock lock(mutex_);
    const bool isNew = servers_.AddServer(server, Clock::now());
    lock.unlock();
    if (isNew) ConnectOnNewThread(&TcpRelay::RequestRelay, server);
  }
}

void TcpRelay::RequestRelay(TcpStream& server) {
  hasReachedServer_ = true;
  const auto device = WaitForDeviceOnlineReport(server);
  if (!device) return;
  isDeviceOnline_ = true;
  if (options_.onlyChecksPresence) return link_->WakeConnectHandler();
  link_->SetPeerInfo(device->Number32(56), 0, device->Byte(52));
  const bool isOld = RequiresShortSessionId(*device);
  const auto end = Clock::now() + options_.timeout;
  while (IsStillNeeded(server) && Clock::now() < end) {
    if (HasChosenRelay() || (isOld && endpoint_->IsConnectedTo(link_->uid()))) {
      server.Read(Clock::now() + kRequestInterval);
      continue;
    }
    const Message request = CallWithServerEntry(
        server, [&](const auto& entry) { return servers_.MakeRelayRequest(entry, isOld); });
    const auto answer = SendUntilAnswered(server, request, {MSG_RLY_REQUEST_R, MSG_RLY_REQUEST_R2},
                                          kRequestInterval);
    if (!answer) return;
    const int refusal = CallWithServerEntry(
        server, [&](auto& entry) { return servers_.ChooseRelayOrGetError(*answer, entry); });
    if (refusal == UIDL_ER_RELAY_LIMIT) {
      isRelayLimitReached_ = true;
    } else if (refusal != 0) {
      return link_->SetRefusalReason(refusal);
    }
    if (!CallWithServerEntry(server, [](const auto& entry) { return entry.isChosenRelay; })) {
      server.Read(Clock::now() + kRequestInterval);
      continue;
    }
    if (isOld) link_->UseShortSessionId();
    link_->StartRoundTripMeasurement(RouteKind::kTcpRelay);
    const uint8_t router = endpoint_->publicAddresses().routerType();
    const Message begin = CallWithServerEntry(server, [&](const auto& entry) {
      return servers_.MakeRelayStartMessage(entry, isOld, router);
    });
    auto start = SendUntilAnswered(server, begin, {MSG_RLY_SESSION_START}, kRequestInterval);
    if (!start) {
      CallWithServerEntry(server,
                          [](auto& entry) { entry.canRelay = entry.isChosenRelay = false; });
      return;
    }
    return ForwardMessages(std::move(start), server, end);
  }
}

// Passes the relay's messages to the endpoint while the session uses this relay. The session must
// start to use it before the time "end".
void TcpRelay::ForwardMessages(std::optional<Message> message, TcpStream& relay,
                               Clock::time_point end) {
  const std::shared_ptr<TcpStream> carrier = GetSharedPointer(relay);
  while (message || (!relay.hasEnded() && (link_->UsesTransport(relay) || Clock::now() < end))) {
    if (message) endpoint_->QueueReceivedMessage(std::move(*message), {carrier, relay.address()});
    message = relay.Read(Clock::now() + kRequestInterval);
  }
}

// Queries a server until it reports that the device is online, and returns this answer. A server
// that doesn't know the device is also queried again, since the device may still log in there.
std::optional<Message> TcpRelay::WaitForDeviceOnlineReport(TcpStream& server) {
  const std::shared_ptr<TcpStream> stream = GetSharedPointer(server);
  const auto end = Clock::now() + options_.timeout;
  while (IsStillNeeded(server) && Clock::now() < end) {
    const Message query = CallWithServerEntry(
        server, [&](const auto& entry) { return servers_.MakePresenceQuery(entry); });
    const auto answer = SendUntilAnswered(server, query,
                                          {MSG_PRECHECK_R, MSG_PRECHECK2_R, MSG_PRECHECK_ERR,
                                           MSG_PRECHECK_SLEEPING, MSG_PRECHECK_UNKNOWN},
                                          seconds(1));
    if (!answer) break;
    bool isOnLine = false;
    const int refusal = CallWithServerEntry(server, [&](auto& entry) {
      const int refusal = servers_.StorePresenceOrGetError(*answer, entry, Clock::now());
      const bool wantsReport = refusal == 0 && entry.protocolVersion >= kFirstReportProtocol;
      if (wantsReport && !options_.onlyChecksPresence) reportStreams_.insert(stream);
      isOnLine = entry.answer == DeviceServers::Server::kDeviceOnline;
      return refusal;
    });
    if (refusal != 0) {
      link_->SetRefusalReason(refusal);
      break;
    }
    if (isOnLine) return answer;
    server.Read(Clock::now() + seconds(1));
  }
  return std::nullopt;
}

bool TcpRelay::HasChosenRelay() const {
  const std::lock_guard lock(mutex_);
  return servers_.HasChosenRelay();
}

bool TcpRelay::IsStillNeeded(const TcpStream& stream) const {
  return !stop_ && !stream.hasEnded() && link_->status() == kInvalidSession;
}

std::shared_ptr<TcpStream> TcpRelay::GetSharedPointer(const TcpStream& stream) const {
  const std::lock_guard lock(mutex_);
  return *std::ranges::find(streams_, &stream, &std::shared_ptr<TcpStream>::get);
}

std::optional<Message> TcpRelay::SendUntilAnswered(TcpStream& stream, const Message& request,
                                                   std::initializer_list<Command> answerCommands,
                                                   milliseconds interval) {
  const auto end = Clock::now() + options_.timeout;
  while (!stop_ && Clock::now() < end) {
    if (!stream.Send(request)) break;
    const auto next = Clock::now() + interval;
    while (auto message = stream.Read(next)) {
      if (message->command() == MSG_PRECHECK_ERR && ReadRefusalError(*message) == 0) continue;
      if (std::ranges::find(answerCommands, message->command()) != answerCommands.end())
        return message;
    }
  }
  return std::nullopt;
}

}  // namespace uidl
