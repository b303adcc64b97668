#include "p2p_link/link/acceptor.h"

#include <fcntl.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "base/bytes.h"
#include "base/thread.h"
#include "p2p_link/link/accepted_tcp.h"
#include "p2p_link/link/udp_connection.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;

constexpr size_t kMostConnections = 200;
constexpr size_t kMostLinks = 100;
// A client with 64 links sends a ping over each link only every 32 seconds.
constexpr std::chrono::seconds kLongestSilence{35};
constexpr std::chrono::seconds kGoodbyeLimit{1};

base::Socket Listen(uint16_t port) {
  base::Socket listener(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  const int on = 1;
  setsockopt(listener.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in any{};
  any.sin_family = AF_INET;
  any.sin_port = htons(port);
  const bool listens =
      bind(listener.fd(), reinterpret_cast<const sockaddr*>(&any), sizeof any) == 0 &&
      listen(listener.fd(), SOMAXCONN) == 0;
  if (listens) return listener;
  linkLog(base::kLogError, "nobody can connect over TCP: port %u is taken", port);
  return {};
}

base::Socket OpenSpare() {
  return base::Socket(open("/dev/null", O_RDONLY | O_CLOEXEC));
}

uint16_t PortOf(int socket) {
  sockaddr_in local{};
  socklen_t size = sizeof local;
  getsockname(socket, reinterpret_cast<sockaddr*>(&local), &size);
  return ntohs(local.sin_port);
}

in_addr_t HostOf(const Connection& connection) {
  return connection.peer().sin_addr.s_addr;
}

// Compares the hosts, too, because another client could use the same key.
bool IsSameClient(const Connection& one, const Connection& other) {
  return one.key() == other.key() && HostOf(one) == HostOf(other);
}

}  // namespace

Acceptor::Acceptor(Owner& owner, uint16_t tcpPort)
    : owner_(owner),
      listener_(Listen(tcpPort)),
      spare_(OpenSpare()),
      tcpPort_(PortOf(listener_.fd())),
      transport_(stop_, tcpPort_) {
  udpPort_ = PortOf(transport_.udpSocket());
  if (!listener_) return;
  Watch(listener_.fd(), [this] { AcceptTcp(); });
}

Acceptor::~Acceptor() {
  stop_ = true;
  transport_.Wake();
  if (thread_.joinable()) thread_.join();
  for (const auto& [session, link] : links_)
    link->sink = nullptr;  // otherwise, link and sink would keep each other alive
}

bool Acceptor::Start() {
  return transport_.isSound() && base::StartThread(thread_, "link_acceptor", [this] { Run(); });
}

void Acceptor::SetDeviceId(std::string id) {
  const std::lock_guard lock(mutex_);
  deviceId_ = std::move(id);
}

void Acceptor::Run() {
  while (!stop_) {
    {
      const std::lock_guard lock(mutex_);
      for (auto& connection : opening_) transport_.Add(std::move(connection));
      opening_.clear();
    }
    served_.notify_all();
    transport_.Serve(Update(Clock::now()), [this](auto message, auto& from, Connection* on) {
      if (on) {
        OnMessage(message, from, *on);
      } else {
        OnDatagram(message, from);
      }
    });
    for (const auto& ended : transport_.TakeEnded()) {
      RemoveLinks(kClosed, [&](const AcceptedLink& link) { return link.IsOn(ended.get()); });
    }
  }
  transport_.Finish(kGoodbyeLimit);
}

Acceptor::Time Acceptor::Update(Time now) {
  Time next = introducer_ ? introducer_->Update(now) : Time::max();
  for (const auto& [session, link] : links_) next = std::min(next, link->Update(now));
  RemoveLinks(kClosed,
              [](const AcceptedLink& link) { return link.isClosed() || link.isClientLost(); });
  return next;
}

template <class Condition>
void Acceptor::RemoveLinks(int code, Condition condition) {
  std::vector<std::shared_ptr<AcceptedLink>> removed;
  std::erase_if(links_, [&](const auto& entry) {
    const bool isRemoved = condition(*entry.second);
    if (isRemoved) removed.push_back(entry.second);
    return isRemoved;
  });
  for (const auto& link : removed) {
    const std::shared_ptr<Connection> on = link->connection();
    if (on && !IsShared(*on)) {
      if (code == kClosedByPeer) on->SetReason(Connection::kClosedByPeer);
      on->Leave(!link->isClosed());
    } else if (on && !link->isClosed()) {
      // The shared connection stays open and logs nothing, so log here why the link was closed.
      linkLog(base::kLogResult, "sid:%d %s", link->session(), ResultText(code));
    }
    const std::shared_ptr<LinkSink> sink = std::exchange(link->sink, nullptr);
    if (sink && !link->isClosed()) sink->OnClose(code);
  }
}

void Acceptor::RemoveLink(int code, const AcceptedLink& link) {
  RemoveLinks(code, [&](const AcceptedLink& each) { return &each == &link; });
}

void Acceptor::Wake() {
  transport_.Wake();
  // Locked so that no thread misses the notification between checking its stop flag and waiting.
  const std::lock_guard lock(mutex_);
  served_.notify_all();
}

// --- Connections

std::shared_ptr<Connection> Acceptor::Connect(uint32_t key, const PeerAddress& server, bool tcpOnly,
                                              const std::atomic<bool>& stop) {
  return transport_.Connect(key, server, tcpOnly, stop, [&](const auto& connection, auto limit) {
    return Open(connection, limit, stop);
  });
}

bool Acceptor::Open(const std::shared_ptr<Connection>& connection, base::milliseconds limit,
                    const std::atomic<bool>& stop) {
  std::unique_lock lock(mutex_);
  opening_.push_back(connection);
  transport_.Wake();
  served_.wait_for(lock, limit,
                   [&] { return connection->isOpen() || connection->hasEnded() || stop; });
  if (!connection->isOpen()) connection->End();
  return connection->isOpen();
}

void Acceptor::AcceptTcp() {
  // Accept only a few clients at a time, because the connections that are closed for them must be
  // destroyed in between.
  constexpr int kMostAtOnce = 50;
  for (int i = 0; i < kMostAtOnce; ++i) {
    base::Socket client(accept4(listener_.fd(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!client) {
      if (errno == EMFILE || errno == ENFILE) TurnAway();
      return;
    }
    if (!MakeRoomForConnection()) continue;
    // Send small messages without delay, and detect clients that have vanished.
    const int on = 1;
    setsockopt(client.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    setsockopt(client.fd(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    transport_.Add(std::make_shared<AcceptedTcpConnection>(
        std::move(client), [this](const Connection& opened) { EndOlder(opened); }));
  }
}

// Accepts one client and disconnects it, although the process has too many files open. Otherwise,
// the waiting client would keep the acceptor's thread busy.
void Acceptor::TurnAway() {
  spare_.Close();
  base::Socket(accept(listener_.fd(), nullptr, nullptr)).Close();
  spare_ = OpenSpare();
}

bool Acceptor::IsShared(const Connection& connection) const {
  return introducer_ && introducer_->Uses(connection);
}

// Closes the client's previous connection with the same key. A client that connects again no longer
// uses its old connection.
void Acceptor::EndOlder(const Connection& newer) {
  const std::shared_ptr<Connection> older = transport_.Find([&](const Connection& each) {
    return &each != &newer && IsSameClient(each, newer) && !IsShared(each);
  });
  if (!older) return;
  older->SetReason(Connection::kClosedByPeer);
  older->End();
}

// If there are too many connections, closes one that has no link, because clients normally open a
// link at once. The oldest connection of the host with the most such connections is closed, so that
// one host can't block the others. UDP clients can forge their address. Until their addresses are
// validated, they all count as one host.
bool Acceptor::MakeRoomForConnection() {
  if (transport_.CountConnections() < kMostConnections) return true;
  static std::atomic<uint32_t> lastLine = 0;
  if (base::IsFirstOfSecond(lastLine)) linkLog(base::kLogError, "no room for more connections");
  std::set<const Connection*> needed;
  for (const auto& [session, link] : links_) needed.insert(link->connection().get());
  using Host = std::pair<bool, in_addr_t>;
  const auto hostOf = [](const Connection* each) {
    const bool isDoubtful = !each->isTcp() && !each->isOpen();
    return Host(isDoubtful, HostOf(*each));
  };
  std::vector<Connection*> idle;
  std::vector<Host> hosts;
  for (const auto& each : transport_.connections()) {
    if (each->hasEnded() || needed.contains(each.get()) || IsShared(*each)) continue;
    idle.push_back(each.get());
    hosts.push_back(hostOf(each.get()));
  }
  std::ranges::sort(hosts);
  const size_t doubtful = std::ranges::count(hosts, true, &Host::first);
  const auto first = std::ranges::max_element(idle, {}, [&](const Connection* each) {
    // Close connections to relays last, because their clients may be about to open a link.
    const bool isDirect = each->role() == Connection::kAccepts;
    const Host host = hostOf(each);
    const size_t count = std::ranges::equal_range(hosts, host).size();
    return std::tuple(isDirect, host.first ? doubtful : count, count);
  });
  if (first == idle.end()) return false;
  (*first)->End();
  return true;
}

// If there are too many links, closes one on the host with the most links: the one that has
// received nothing for the longest time. This is allowed only if the new client's host has fewer
// links, or if the old client must have vanished. Links over relays are never closed, because many
// clients share the address of a relay.
bool Acceptor::MakeRoomForLink(const Connection& newer) {
  if (links_.size() < kMostLinks) return true;
  static std::atomic<uint32_t> lastLine = 0;
  if (base::IsFirstOfSecond(lastLine)) linkLog(base::kLogError, "no room for more links");
  std::map<in_addr_t, int> counts;
  for (const auto& [session, link] : links_) ++counts[link->report().device.sin_addr.s_addr];
  const auto rank = [&](const auto& entry) {
    const std::shared_ptr<Connection> on = entry.second->connection();
    if (!on || on->role() == Connection::kOpens) return std::pair(0, Clock::duration());
    return std::pair(counts[HostOf(*on)], Clock::now() - on->lastArrival());
  };
  const auto first = std::ranges::max_element(links_, {}, rank);
  const auto [count, silence] = rank(*first);
  if (count <= counts[HostOf(newer)] + 1 && silence < kLongestSilence) return false;
  const std::shared_ptr<AcceptedLink> link = first->second;
  const std::shared_ptr<LinkSink> sink = std::exchange(link->sink, nullptr);
  link->Close();  // also notifies the client
  RemoveLink(kClosed, *link);
  if (sink) sink->OnClose(kClosed);
  return true;
}

void Acceptor::OnDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from) {
  if (const Packet packet = ReadPacket(datagram, true); packet.command != Command::kUnreadable) {
    LogPacket(packet, 0, packet.payload.size(), &from);
    if (introducer_) introducer_->OnPacket(packet, from, nullptr);
    return;
  }
  const bool opens = datagram.size() > Arq::kHeadSize &&
                     ReadOpenRequest(datagram.subspan(Arq::kHeadSize)).has_value();
  if (!opens) return;
  const uint32_t key = base::ReadLittle32(datagram.data());
  if (key == 0) return;
  const auto connection =
      std::make_shared<UdpConnection>(transport_.udpSocket(), key, from, UdpConnection::kAccepts);
  EndOlder(*connection);
  if (!MakeRoomForConnection()) return;
  transport_.Add(connection);
  connection->OnDatagram(datagram, from);
}

// --- Links

void Acceptor::OnMessage(std::span<const uint8_t> message, const sockaddr_in& from,
                         Connection& connection) {
  const Packet packet = ReadPacket(message, false);
  if (packet.command != Command::kUnreadable) {
    LogPacket(packet, connection.key(), packet.payload.size(), &from);
  }
  if (packet.command == Command::kOpen) return OnOpenRequest(packet, from, connection);
  const auto found = links_.find(packet.session);
  // Only the client that has opened the link may use it.
  const bool isIts = found != links_.end() && found->second->IsOn(&connection);
  const std::shared_ptr<AcceptedLink> link = isIts ? found->second : nullptr;
  switch (packet.command) {
    case Command::kUnreadable:
      LogUnreadable(message);
      if (link && link->sink) return link->sink->OnError(kInvalidData);
      return owner_.OnError(kInvalidData, ResultText(kInvalidData));
    case Command::kClose:
      if (link) return RemoveLink(kClosedByPeer, *link);
      break;
    case Command::kPing:
    case Command::kPong:
    case Command::kData:
    case Command::kUrgentData:
      if (link) return link->OnPacket(packet);
      if (!IsShared(connection)) return LogObsolete(packet, from, connection.isTcp());
      break;
    default:
      // Other packets are also passed on if their session has a link, because the client may be
      // connecting again.
      break;
  }
  if (introducer_) introducer_->OnPacket(packet, from, &connection);
}

void Acceptor::OnOpenRequest(const Packet& packet, const sockaddr_in& from,
                             Connection& connection) {
  if (packet.session == 0 || packet.payload.size() < 8) return;
  const auto found = links_.find(packet.session);
  std::shared_ptr<AcceptedLink> link = found == links_.end() ? nullptr : found->second;
  if (link && link->isClosed()) {
    link->sink = nullptr;  // otherwise, link and sink would keep each other alive
    links_.erase(found);
    link = nullptr;
  }
  const std::shared_ptr<Connection> before = link ? link->connection() : nullptr;
  if (link && !before) {
    // The link has lost its connection. The link may be logged in already, so no other client may
    // continue it.
    RemoveLink(kClosed, *link);
    link = nullptr;
  }
  if (!link) {
    if (!MakeRoomForLink(connection)) return;
    link = std::make_shared<AcceptedLink>(packet.session, transport_.waker());
    links_[packet.session] = link;
  } else if (!IsShared(connection)) {
    // Another client could use the same session id. It must not take over a link that is logged in.
    if (!IsSameClient(*before, connection)) return;
    // Ignore repeated requests while the send queue is full. Otherwise, a client that never reads
    // the answers could fill the memory.
    if (link->IsOn(&connection) && !connection.HasRoom()) return;
  }
  std::unique_lock lock(mutex_);
  const std::string id = deviceId_;
  lock.unlock();
  const auto type = static_cast<LinkType>(base::ReadLittle32(&packet.payload[4]));
  link->Open(connection.shared_from_this(), from, type, id);
  owner_.OnOpen(link);
}

}  // namespace p2p_link
