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

constexpr size_t kMaxConnections = 200;
constexpr size_t kMaxLinks = 100;
// A client counts as lost if it hasn't sent anything for this time. A client with 64 links sends a
// ping over each link every 32 seconds, so this time must be longer.
constexpr std::chrono::seconds kIdleTimeout{35};
constexpr std::chrono::seconds kCloseTimeout{1};

base::Socket ListenOnTcpPort(uint16_t port) {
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

base::Socket OpenSpareDescriptor() {
  return base::Socket(open("/dev/null", O_RDONLY | O_CLOEXEC));
}

uint16_t LocalPort(int socket) {
  sockaddr_in local{};
  socklen_t size = sizeof local;
  getsockname(socket, reinterpret_cast<sockaddr*>(&local), &size);
  return ntohs(local.sin_port);
}

in_addr_t PeerHost(const Connection& connection) {
  return connection.peerAddress().sin_addr.s_addr;
}

// Returns whether both connections have the same key and the same host. The key isn't enough,
// because other clients could use it, too.
bool IsSameClient(const Connection& one, const Connection& other) {
  return one.connectionKey() == other.connectionKey() && PeerHost(one) == PeerHost(other);
}

}  // namespace

Acceptor::Acceptor(Owner& owner, uint16_t tcpPort)
    : owner_(owner),
      listener_(ListenOnTcpPort(tcpPort)),
      spareDescriptor_(OpenSpareDescriptor()),
      tcpPort_(LocalPort(listener_.fd())),
      transport_(stop_, tcpPort_) {
  udpPort_ = LocalPort(transport_.udpSocket());
  if (!listener_) return;
  WatchSocket(listener_.fd(), [this] { AcceptTcpClients(); });
}

Acceptor::~Acceptor() {
  stop_ = true;
  transport_.WakeThread();
  if (thread_.joinable()) thread_.join();
  // Each link and its sink own each other. Break this cycle, so that both are destroyed.
  for (const auto& [session, link] : links_) link->sink = nullptr;
}

bool Acceptor::StartThread() {
  return transport_.hasSockets() &&
         base::StartThread(thread_, "link_acceptor", [this] { RunAcceptLoop(); });
}

void Acceptor::SetDeviceId(std::string id) {
  const std::lock_guard lock(mutex_);
  deviceId_ = std::move(id);
}

void Acceptor::RunAcceptLoop() {
  if (!listener_) owner_.OnError(kFailed, "the TCP port can't be opened");
  while (!stop_) {
    {
      const std::lock_guard lock(mutex_);
      for (auto& connection : newConnections_) transport_.AddConnection(std::move(connection));
      newConnections_.clear();
    }
    connectionChanged_.notify_all();
    transport_.ProcessEvents(RunDueTasks(Clock::now()),
                             [this](auto message, auto& from, Connection* on) {
                               if (on) {
                                 OnMessage(message, from, *on);
                               } else {
                                 OnDatagram(message, from);
                               }
                             });
    for (const auto& ended : transport_.RemoveClosedConnections()) {
      RemoveLinks(kClosed,
                  [&](const AcceptedLink& link) { return link.UsesConnection(ended.get()); });
    }
  }
  transport_.FinishSending(kCloseTimeout);
}

Acceptor::Time Acceptor::RunDueTasks(Time now) {
  Time next = serverPacketHandler_ ? serverPacketHandler_->RunDueTasks(now) : Time::max();
  for (const auto& [session, link] : links_) next = std::min(next, link->RunDueTasks(now));
  RemoveLinks(kClosed,
              [](const AcceptedLink& link) { return link.isCloseSent() || link.isClientLost(); });
  return next;
}

template <class Condition>
void Acceptor::RemoveLinks(int closeCode, Condition condition) {
  std::vector<std::shared_ptr<AcceptedLink>> removed;
  std::erase_if(links_, [&](const auto& entry) {
    const bool isRemoved = condition(*entry.second);
    if (isRemoved) removed.push_back(entry.second);
    return isRemoved;
  });
  for (const auto& link : removed) {
    const std::shared_ptr<Connection> on = link->connection();
    if (on && !IsServerConnection(*on)) {
      if (closeCode == kClosedByPeer) on->SetCloseReason(Connection::kClosedByPeer);
      on->CloseGracefully(!link->isCloseSent());
    } else if (on && !link->isCloseSent()) {
      // The connection to the P2P server stays open, so it doesn't log why the link was closed. Log
      // the reason here.
      linkLog(base::kLogResult, "sid:%d %s", link->sessionId(), ResultText(closeCode));
    }
    const std::shared_ptr<LinkSink> sink = std::exchange(link->sink, nullptr);
    if (sink && !link->isCloseSent()) sink->OnClose(closeCode);
  }
}

void Acceptor::RemoveLink(int closeCode, const AcceptedLink& link) {
  RemoveLinks(closeCode, [&](const AcceptedLink& each) { return &each == &link; });
}

void Acceptor::WakeThreads() {
  transport_.WakeThread();
  // Lock the mutex, so that no thread misses the notification between checking its stop flag and
  // starting to wait.
  const std::lock_guard lock(mutex_);
  connectionChanged_.notify_all();
}

// --- Connections

std::shared_ptr<Connection> Acceptor::ConnectToServer(uint32_t connectionKey,
                                                      const PeerAddress& server, bool tcpOnly,
                                                      const std::atomic<bool>& stop) {
  return transport_.Connect(
      connectionKey, server, tcpOnly, stop,
      [&](const auto& connection, auto limit) { return OpenConnection(connection, limit, stop); });
}

bool Acceptor::OpenConnection(const std::shared_ptr<Connection>& connection,
                              base::milliseconds timeout, const std::atomic<bool>& stop) {
  std::unique_lock lock(mutex_);
  newConnections_.push_back(connection);
  transport_.WakeThread();
  connectionChanged_.wait_for(
      lock, timeout, [&] { return connection->isOpen() || connection->isClosed() || stop; });
  if (!connection->isOpen()) connection->CloseNow();
  return connection->isOpen();
}

void Acceptor::AcceptTcpClients() {
  // Accept only a few clients in each call. If they replace older connections, the old sockets are
  // closed only after this function has returned, so too many sockets could be open until then.
  constexpr int kMaxClients = 50;
  for (int i = 0; i < kMaxClients; ++i) {
    base::Socket client(accept4(listener_.fd(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!client) {
      if (errno == EMFILE || errno == ENFILE) RejectTcpClient();
      return;
    }
    if (!EnsureFreeConnectionSlot()) continue;
    // Send small messages without delay, and detect clients that have vanished.
    const int on = 1;
    setsockopt(client.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    setsockopt(client.fd(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    transport_.AddConnection(std::make_shared<AcceptedTcpConnection>(
        std::move(client), [this](const Connection& opened) { CloseOlderConnection(opened); }));
  }
}

// Accepts one client and disconnects it immediately. Used when the process has too many files open.
// Otherwise, the waiting client would wake the acceptor's thread all the time.
void Acceptor::RejectTcpClient() {
  spareDescriptor_.Close();
  base::Socket(accept(listener_.fd(), nullptr, nullptr)).Close();
  spareDescriptor_ = OpenSpareDescriptor();
}

bool Acceptor::IsServerConnection(const Connection& connection) const {
  return serverPacketHandler_ && serverPacketHandler_->IsServerConnection(connection);
}

// If the client already has another connection with the same key, closes that connection. The
// client no longer uses it.
void Acceptor::CloseOlderConnection(const Connection& newConnection) {
  const std::shared_ptr<Connection> older = transport_.FindConnection([&](const Connection& each) {
    return &each != &newConnection && IsSameClient(each, newConnection) &&
           !IsServerConnection(each);
  });
  if (!older) return;
  older->SetCloseReason(Connection::kClosedByPeer);
  older->CloseNow();
}

// If there are too many connections, closes one that has no link. Chooses the host with the most
// such connections, so that a single host can't use up all connections.
bool Acceptor::EnsureFreeConnectionSlot() {
  if (transport_.CountActiveConnections() < kMaxConnections) return true;
  static std::atomic<uint32_t> lastLoggedSecond = 0;
  if (base::IsFirstLogThisSecond(lastLoggedSecond))
    linkLog(base::kLogError, "no room for more connections");
  std::set<const Connection*> connectionsWithLinks;
  for (const auto& [session, link] : links_) connectionsWithLinks.insert(link->connection().get());
  // UDP clients can forge their addresses. So all clients whose address isn't validated are counted
  // as a single host. The first value of Host is true for these clients.
  using Host = std::pair<bool, in_addr_t>;
  const auto hostOf = [](const Connection* each) {
    const bool isUnvalidated = !each->isTcp() && !each->isOpen();
    return Host(isUnvalidated, PeerHost(*each));
  };
  std::vector<Connection*> idle;
  std::vector<Host> hosts;
  for (const auto& each : transport_.connections()) {
    if (each->isClosed() || connectionsWithLinks.contains(each.get()) || IsServerConnection(*each))
      continue;
    idle.push_back(each.get());
    hosts.push_back(hostOf(each.get()));
  }
  std::ranges::sort(hosts);
  const size_t unvalidatedCount = std::ranges::count(hosts, true, &Host::first);
  const auto toEvict = std::ranges::max_element(idle, {}, [&](const Connection* each) {
    // Close connections to relays last, because their clients may be about to open a link.
    const bool isDirect = each->role() == Connection::kAccepts;
    const Host host = hostOf(each);
    const size_t count = std::ranges::equal_range(hosts, host).size();
    return std::tuple(isDirect, host.first ? unvalidatedCount : count, count);
  });
  if (toEvict == idle.end()) return false;
  (*toEvict)->CloseNow();
  return true;
}

// If there are too many links, closes a link of the host that has the most links. If the new
// client's host has almost as many links itself, only a link whose client is lost can be closed.
bool Acceptor::EnsureFreeLinkSlot(const Connection& newConnection) {
  if (links_.size() < kMaxLinks) return true;
  static std::atomic<uint32_t> lastLoggedSecond = 0;
  if (base::IsFirstLogThisSecond(lastLoggedSecond))
    linkLog(base::kLogError, "no room for more links");
  std::map<in_addr_t, int> counts;
  for (const auto& [session, link] : links_) ++counts[link->report().device.sin_addr.s_addr];
  // The link with the highest rank is closed. Links over relays get the rank 0 and stay open,
  // because many clients share the address of a relay.
  const auto rank = [&](const auto& entry) {
    const std::shared_ptr<Connection> on = entry.second->connection();
    if (!on || on->role() == Connection::kOpens) return std::pair(0, Clock::duration());
    return std::pair(counts[PeerHost(*on)], Clock::now() - on->lastReceiveTime());
  };
  const auto toEvict = std::ranges::max_element(links_, {}, rank);
  const auto [count, silence] = rank(*toEvict);
  if (count <= counts[PeerHost(newConnection)] + 1 && silence < kIdleTimeout) return false;
  const std::shared_ptr<AcceptedLink> link = toEvict->second;
  const std::shared_ptr<LinkSink> sink = std::exchange(link->sink, nullptr);
  link->Close();  // also notifies the client
  RemoveLink(kClosed, *link);
  if (sink) sink->OnClose(kClosed);
  return true;
}

void Acceptor::OnDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from) {
  if (const Packet packet = DecodePacket(datagram, true); packet.command != Command::kUnreadable) {
    LogPacket(packet, 0, packet.payload.size(), &from);
    if (serverPacketHandler_) serverPacketHandler_->OnPacket(packet, from, nullptr);
    return;
  }
  const bool opens = datagram.size() > Arq::kHeaderSize &&
                     ReadConnectionRequestKey(datagram.subspan(Arq::kHeaderSize)).has_value();
  if (!opens) return;
  const uint32_t key = base::ReadLittleEndian32(datagram.data());
  if (key == 0) return;
  const auto connection =
      std::make_shared<UdpConnection>(transport_.udpSocket(), key, from, UdpConnection::kAccepts);
  CloseOlderConnection(*connection);
  if (!EnsureFreeConnectionSlot()) return;
  transport_.AddConnection(connection);
  connection->TryHandleDatagram(datagram, from);
}

// --- Links

void Acceptor::OnMessage(std::span<const uint8_t> message, const sockaddr_in& from,
                         Connection& connection) {
  const Packet packet = DecodePacket(message, false);
  if (packet.command != Command::kUnreadable) {
    LogPacket(packet, connection.connectionKey(), packet.payload.size(), &from);
  }
  if (packet.command == Command::kOpen) return AnswerLinkRequest(packet, from, connection);
  const auto found = links_.find(packet.session);
  // Clients can only use their own links.
  const bool isFromItsClient = found != links_.end() && found->second->UsesConnection(&connection);
  const std::shared_ptr<AcceptedLink> link = isFromItsClient ? found->second : nullptr;
  switch (packet.command) {
    case Command::kUnreadable:
      LogUnreadableMessage(message);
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
      if (!IsServerConnection(connection))
        return LogPacketOfUnknownLink(packet, from, connection.isTcp());
      break;
    default:
      // Pass the packet to serverPacketHandler_ even if its session already has a link, because the
      // client may be connecting again.
      break;
  }
  if (serverPacketHandler_) serverPacketHandler_->OnPacket(packet, from, &connection);
}

void Acceptor::AnswerLinkRequest(const Packet& packet, const sockaddr_in& from,
                                 Connection& connection) {
  if (packet.session == 0 || packet.payload.size() < 8) return;
  const auto found = links_.find(packet.session);
  std::shared_ptr<AcceptedLink> link = found == links_.end() ? nullptr : found->second;
  if (link && link->isCloseSent()) {
    link->sink = nullptr;  // break the cycle: the link and its sink own each other
    links_.erase(found);
    link = nullptr;
  }
  const std::shared_ptr<Connection> before = link ? link->connection() : nullptr;
  if (link && !before) {
    // The link has lost its connection, so this request may come from a different client. Open a
    // new link, because this client must not take over the login of the previous one.
    RemoveLink(kClosed, *link);
    link = nullptr;
  }
  if (!link) {
    if (!EnsureFreeLinkSlot(connection)) return;
    link = std::make_shared<AcceptedLink>(packet.session, transport_.wakeFunction());
    links_[packet.session] = link;
  } else if (!IsServerConnection(connection)) {
    // Ignore requests from other clients. Otherwise, they could take over this link by sending its
    // session id.
    if (!IsSameClient(*before, connection)) return;
    // Ignore repeated requests while the send queue is full. Otherwise, a client that never reads
    // the answers could fill the memory.
    if (link->UsesConnection(&connection) && !connection.HasSendQueueSpace()) return;
  }
  std::unique_lock lock(mutex_);
  const std::string id = deviceId_;
  lock.unlock();
  const auto type = static_cast<LinkType>(base::ReadLittleEndian32(&packet.payload[4]));
  link->OpenLinkForClient(connection.shared_from_this(), from, type, id);
  owner_.OnLinkOpen(link);
}

}  // namespace p2p_link
