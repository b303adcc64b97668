// The sockets of a client's link or of a device: one UDP socket for all datagrams, and one TCP
// socket for each TCP connection.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/socket.h"
#include "p2p_link/link/connection.h"

namespace p2p_link {

// The IP address and the ports of a peer. udpPort is 0 if the peer can't be reached over UDP, and
// tcpPort is 0 if it can't be reached over TCP.
struct PeerAddress {
  in_addr ip{};
  uint16_t udpPort = 0;
  uint16_t tcpPort = 0;

  // Relays may be busy, so several attempts are made. Relays are recognised by their port numbers.
  int maxConnectAttempts() const { return tcpPort == 19999 || tcpPort == 9000 ? 4 : 1; }

  sockaddr_in udpAddress() const { return {AF_INET, htons(udpPort), ip, {}}; }
  sockaddr_in tcpAddress() const { return {AF_INET, htons(tcpPort), ip, {}}; }
};

// Only one thread at a time runs the transport: first the thread that connects, later the link's
// own thread. Other threads can only send messages over the connections, and call WakeThread().
class Transport {
 public:
  // To cancel an attempt to connect, set the stop flag and call WakeThread(). If the UDP port is
  // already in use, the system chooses another port.
  explicit Transport(const std::atomic<bool>& stop, uint16_t udpPort = 0);

  // Returns false if the system had no free file descriptors. The transport can't be used then.
  bool hasSockets() const { return udp_ && *wakeEvent_; }

  // Opens a connection over UDP or, if that fails, over TCP. Returns null if the peer can't be
  // reached. Messages that arrive on other connections in the meantime are lost.
  std::shared_ptr<Connection> Connect(uint32_t connectionKey, const PeerAddress& peer,
                                      bool tcpOnly);
  // Passes a new connection to the thread that runs the transport, and waits until the connection
  // is open. Returns false if this takes longer than the limit.
  using ConnectionOpener =
      std::function<bool(const std::shared_ptr<Connection>& connection, base::milliseconds limit)>;
  // Opens a connection over UDP or TCP. Must be called on a thread that doesn't run the transport.
  // Calls "open" for each attempt. To cancel, set "stop" and make "open" return. Returns null if
  // the peer can't be reached.
  std::shared_ptr<Connection> Connect(uint32_t connectionKey, const PeerAddress& peer, bool tcpOnly,
                                      const std::atomic<bool>& stop,
                                      const ConnectionOpener& open) const;
  // Closes all connections except the given one. If "connection" is null, closes all connections.
  void CloseConnectionsExcept(const std::shared_ptr<Connection>& connection);

  // Adds a connection that a client has opened, or that another thread is opening.
  void AddConnection(std::shared_ptr<Connection> connection) {
    connections_.push_back(std::move(connection));
  }
  // Returns the oldest connection that isn't closed and for which "matches" returns true. Returns
  // null if there is none.
  std::shared_ptr<Connection> FindConnection(
      const std::function<bool(const Connection&)>& matches) const;
  const std::vector<std::shared_ptr<Connection>>& connections() const { return connections_; }
  size_t CountActiveConnections() const;  // includes connections that are still being opened
  std::vector<std::shared_ptr<Connection>> RemoveClosedConnections();
  int udpSocket() const { return udp_.fd(); }
  // Calls onReadable whenever this socket has data to read.
  void WatchSocket(int fd, std::function<void()> onReadable) {
    watchedSockets_.push_back({fd, std::move(onReadable)});
  }

  void SendDatagram(std::string_view datagram, const sockaddr_in& to);
  // Returns the local address from which datagrams to this destination are sent.
  sockaddr_in LocalAddressFor(const sockaddr_in& destination) const;

  // While receiving is paused, no messages are passed on. The peer has to wait when the receive
  // buffer is full.
  void SetReceivingPaused(bool isPaused) { isReceivingPaused_ = isPaused; }
  // Waits for messages, at most until the deadline, and passes them to the handler. Can return
  // earlier without a message. Also sends everything that is due.
  void ProcessEvents(base::Clock::time_point deadline, const MessageHandler& handler);
  // Continues to send until the peers have received all messages, or until the timeout.
  void FinishSending(base::milliseconds timeout);
  // Wakes the thread that runs the transport, which then sends queued messages. Can be called from
  // any thread.
  void WakeThread() { wakeFunction_(); }
  // Returns a function that wakes the transport's thread. The function can still be called after
  // the transport has been destroyed.
  const std::function<void()>& wakeFunction() const { return wakeFunction_; }

 private:
  std::shared_ptr<Connection> TryConnect(uint32_t connectionKey, const PeerAddress& peer,
                                         bool tcpOnly, const std::atomic<bool>& stop,
                                         const ConnectionOpener& open) const;
  // Waits until the connection is open. Returns false if the peer doesn't accept it in time.
  bool OpenConnection(const std::shared_ptr<Connection>& connection, base::milliseconds timeout);
  void ReadDatagrams(const MessageHandler& handler);
  void DeliverMessages(const MessageHandler& handler);

  const std::atomic<bool>& stop_;
  const base::Socket udp_;
  const std::shared_ptr<const base::Socket> wakeEvent_;
  const std::function<void()> wakeFunction_;
  std::vector<std::shared_ptr<Connection>> connections_;
  bool isReceivingPaused_ = false;
  struct WatchedSocket {
    int fd;
    std::function<void()> onReadable;
  };
  std::vector<WatchedSocket> watchedSockets_;
};

}  // namespace p2p_link
