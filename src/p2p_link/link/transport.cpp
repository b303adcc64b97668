#include "p2p_link/link/transport.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <functional>

#include "base/udp.h"
#include "p2p_link/link/tcp_connection.h"
#include "p2p_link/link/udp_connection.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using base::milliseconds;

constexpr milliseconds kUdpOpenTimeout{3000};
constexpr milliseconds kTcpTimeout{5000};

base::Socket OpenUdpSocket(uint16_t port) {
  base::Socket udp(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  // Large, because the datagrams of a key frame arrive all at once.
  const int bufferSize = 1024 * 1024;
  setsockopt(udp.fd(), SOL_SOCKET, SO_RCVBUF, &bufferSize, sizeof bufferSize);
  sockaddr_in own{};
  own.sin_family = AF_INET;
  own.sin_port = htons(port);
  if (bind(udp.fd(), reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0) {
    own.sin_port = 0;
    bind(udp.fd(), reinterpret_cast<const sockaddr*>(&own), sizeof own);
  }
  return udp;
}

}  // namespace

Transport::Transport(const std::atomic<bool>& stop, uint16_t udpPort)
    : stop_(stop),
      udp_(OpenUdpSocket(udpPort)),
      wakeEvent_(std::make_shared<base::Socket>(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC))),
      wakeFunction_([wake = wakeEvent_] { eventfd_write(wake->fd(), 1); }) {}

std::shared_ptr<Connection> Transport::Connect(uint32_t connectionKey, const PeerAddress& peer,
                                               bool tcpOnly) {
  return Connect(connectionKey, peer, tcpOnly, stop_, [this](const auto& connection, auto limit) {
    return OpenConnection(connection, limit);
  });
}

std::shared_ptr<Connection> Transport::Connect(uint32_t connectionKey, const PeerAddress& peer,
                                               bool tcpOnly, const std::atomic<bool>& stop,
                                               const ConnectionOpener& open) const {
  linkLog(base::kLogResult, "key:%u addr[%08x:%u/%u]", connectionKey, ntohl(peer.ip.s_addr),
          peer.udpPort, peer.tcpPort);
  std::shared_ptr<Connection> connection;
  for (int i = peer.maxConnectAttempts(); i > 0 && !connection && !stop; --i) {
    connection = TryConnect(connectionKey, peer, tcpOnly, stop, open);
  }
  return connection;
}

std::shared_ptr<Connection> Transport::TryConnect(uint32_t connectionKey, const PeerAddress& peer,
                                                  bool tcpOnly, const std::atomic<bool>& stop,
                                                  const ConnectionOpener& open) const {
  constexpr int kNotOpened = -1;
  constexpr int kNotReached = -2;
  if (!tcpOnly && peer.udpPort != 0) {
    const auto udp = std::make_shared<UdpConnection>(udp_.fd(), connectionKey, peer.udpAddress(),
                                                     UdpConnection::kOpens);
    if (open(udp, kUdpOpenTimeout)) return udp;
    linkLog(base::kLogError, "add_udp failed:%d key:%u", kNotReached, connectionKey);
  }
  if (peer.tcpPort == 0) return nullptr;
  base::Socket socket = base::ConnectTcp(peer.tcpAddress(), kTcpTimeout, &stop);
  const bool isReached = bool(socket);
  if (isReached) {
    const auto tcp = std::make_shared<OpeningTcpConnection>(std::move(socket), connectionKey);
    if (open(tcp, kTcpTimeout)) return tcp;
  }
  linkLog(base::kLogError, "add_tcp failed:%d  key:%u", isReached ? kNotOpened : kNotReached,
          connectionKey);
  return nullptr;
}

bool Transport::OpenConnection(const std::shared_ptr<Connection>& connection,
                               milliseconds timeout) {
  const auto deadline = Clock::now() + timeout;
  connections_.push_back(connection);
  while (!stop_ && !connection->isOpen() && !connection->isClosed() && Clock::now() < deadline) {
    ProcessEvents(deadline, [](auto&&...) {});
  }
  if (connection->isOpen()) return true;
  std::erase(connections_, connection);
  return false;
}

void Transport::CloseConnectionsExcept(const std::shared_ptr<Connection>& connection) {
  std::erase_if(connections_, [&](const auto& each) { return each != connection; });
}

std::shared_ptr<Connection> Transport::FindConnection(
    const std::function<bool(const Connection&)>& matches) const {
  const auto found = std::ranges::find_if(
      connections_, [&](const auto& each) { return !each->isClosed() && matches(*each); });
  return found == connections_.end() ? nullptr : *found;
}

size_t Transport::CountActiveConnections() const {
  return connections_.size() - std::ranges::count_if(connections_, &Connection::isClosed);
}

std::vector<std::shared_ptr<Connection>> Transport::RemoveClosedConnections() {
  const auto ended =
      std::ranges::stable_partition(connections_, std::not_fn(&Connection::isClosed));
  std::vector<std::shared_ptr<Connection>> taken(ended.begin(), ended.end());
  connections_.erase(ended.begin(), ended.end());
  return taken;
}

void Transport::SendDatagram(std::string_view datagram, const sockaddr_in& to) {
  sendto(udp_.fd(), datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr*>(&to),
         sizeof to);
}

sockaddr_in Transport::LocalAddressFor(const sockaddr_in& destination) const {
  sockaddr_in local = base::FindLocalAddressFor(destination);
  sockaddr_in bound{};
  socklen_t size = sizeof bound;
  getsockname(udp_.fd(), reinterpret_cast<sockaddr*>(&bound), &size);
  local.sin_port = bound.sin_port;
  return local;
}

void Transport::ProcessEvents(Clock::time_point deadline, const MessageHandler& handler) {
  const auto now = Clock::now();
  DeliverMessages(handler);  // messages that arrived while receiving was paused
  for (const auto& connection : connections_) {
    deadline = std::min(deadline, connection->RunDueTasks(now));
  }
  const auto left = std::chrono::ceil<milliseconds>(deadline - now).count();

  std::vector<pollfd> entries{{wakeEvent_->fd(), POLLIN, 0}, {udp_.fd(), POLLIN, 0}};
  for (const WatchedSocket& other : watchedSockets_) entries.push_back({other.fd, POLLIN, 0});
  const size_t first = entries.size();  // index of the first connection's entry
  for (const auto& connection : connections_) {
    short events = isReceivingPaused_ ? 0 : POLLIN;
    if (connection->HasDataToWrite()) events |= POLLOUT;
    const bool isWatched = events != 0 && !connection->isClosed();
    entries.push_back({isWatched ? connection->fd() : -1, events, 0});
  }
  if (poll(entries.data(), entries.size(), static_cast<int>(std::clamp(left, 0L, 1L << 30))) <= 0) {
    return;
  }
  eventfd_t ignored;
  if (entries[0].revents != 0) eventfd_read(wakeEvent_->fd(), &ignored);
  if (entries[1].revents != 0) ReadDatagrams(handler);
  for (size_t i = 0; i < watchedSockets_.size(); ++i) {
    if (entries[2 + i].revents != 0) watchedSockets_[i].onReadable();
  }
  for (size_t i = first; i < entries.size(); ++i) {
    const std::shared_ptr<Connection> connection = connections_[i - first];
    if (entries[i].revents & POLLOUT) connection->OnWritable();
    if (entries[i].revents & ~POLLOUT) connection->OnReadable(handler);
  }
  DeliverMessages(handler);
}

void Transport::FinishSending(milliseconds timeout) {
  for (const auto deadline = Clock::now() + timeout; Clock::now() < deadline;) {
    RemoveClosedConnections();
    if (std::ranges::all_of(connections_, &Connection::HasSentEverything)) return;
    ProcessEvents(deadline, [](auto&&...) {});
  }
}

void Transport::DeliverMessages(const MessageHandler& handler) {
  for (size_t i = 0; i < connections_.size() && !isReceivingPaused_; ++i)
    connections_[i]->DeliverMessages(handler);
}

void Transport::ReadDatagrams(const MessageHandler& handler) {
  // After this many datagrams, stop reading, so that their acknowledgements can be sent.
  constexpr int kMaxDatagrams = 256;
  uint8_t datagram[2048];
  for (int i = 0; i < kMaxDatagrams; ++i) {
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const ssize_t length = recvfrom(udp_.fd(), datagram, sizeof datagram, 0,
                                    reinterpret_cast<sockaddr*>(&from), &size);
    if (length < 0) return;
    const std::span<const uint8_t> received(datagram, length);
    const auto isHandledBy = [&](const auto& connection) {
      return connection->TryHandleDatagram(received, from);
    };
    if (std::ranges::none_of(connections_, isHandledBy)) handler(received, from, nullptr);
  }
}

}  // namespace p2p_link
