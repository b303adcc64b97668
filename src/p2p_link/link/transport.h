// The sockets of a client's link or of a device: one UDP socket for all datagrams, and one TCP
// socket for each TCP connection.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/socket.h"
#include "p2p_link/link/connection.h"

namespace p2p_link {

// The address of a peer. A port is 0 if the peer doesn't listen on it.
struct PeerAddress {
  in_addr ip{};
  uint16_t udpPort = 0;
  uint16_t tcpPort = 0;

  // Relays are tried several times, because they may be busy. They are known by their port numbers.
  int maxConnectAttempts() const { return tcpPort == 19999 || tcpPort == 9000 ? 4 : 1; }

  sockaddr_in udpAddress() const { return {AF_INET, htons(udpPort), ip, {}}; }
  sockaddr_in tcpAddress() const { return {AF_INET, htons(tcpPort), ip, {}}; }
};

// One thread at a time runs the transport: first the thread that connects, later the link's own
// thread. Other threads may only send on the connections.
class Transport {
 public:
  // Setting the stop flag cancels all attempts to connect. The caller must then also call
  // WakeThread(). If the UDP port is taken, the system chooses another one.
  explicit Transport(const std::atomic<bool>& stop, uint16_t udpPort = 0);

  // Returns false if the system had no free sockets. The transport can't be used then, because its
  // thread couldn't be woken.
  bool hasSockets() const { return udp_ && *wakeEvent_; }

  // Opens a connection over UDP or, if that fails, over TCP. Returns null if the peer can't be
  // reached. Messages that arrive on other connections meanwhile are lost.
  std::shared_ptr<Connection> Connect(uint32_t key, const PeerAddress& peer, bool tcpOnly);
  // Opens a connection for a thread that doesn't run the transport. That thread must provide a
  // function that waits until the connection is open, and that returns false after the time limit.
  using ConnectionOpener =
      std::function<bool(const std::shared_ptr<Connection>&, base::milliseconds limit)>;
  std::shared_ptr<Connection> Connect(uint32_t key, const PeerAddress& peer, bool tcpOnly,
                                      const std::atomic<bool>& stop,
                                      const ConnectionOpener& open) const;
  // Closes all connections except this one. Null closes all connections.
  void CloseAllExcept(const std::shared_ptr<Connection>& connection);

  // Adds a connection that a peer has opened.
  void AddConnection(std::shared_ptr<Connection> connection) {
    connections_.push_back(std::move(connection));
  }
  // Returns the oldest open or opening connection for which the function returns true, or null.
  std::shared_ptr<Connection> FindConnection(
      const std::function<bool(const Connection&)>& matches) const;
  const std::vector<std::shared_ptr<Connection>>& connections() const { return connections_; }
  size_t CountActiveConnections() const;  // connections that aren't closed
  // Removes and returns the closed connections.
  std::vector<std::shared_ptr<Connection>> RemoveClosedConnections();
  int udpSocket() const { return udp_.fd(); }
  // Calls onReadable whenever this socket has data to read.
  void WatchSocket(int fd, std::function<void()> onReadable) {
    watchedSockets_.push_back({fd, std::move(onReadable)});
  }

  void SendDatagram(std::string_view datagram, const sockaddr_in& to);
  // Returns the local address from which datagrams to this destination are sent.
  sockaddr_in LocalAddressFor(const sockaddr_in& destination) const;

  // While receiving is paused, messages stay in the peer's send queue.
  void SetReceivingPaused(bool isPaused) { isReceivingPaused_ = isPaused; }
  // Waits until messages arrive, at most until the deadline, and passes them to the handler. Also
  // sends everything that is due.
  void ProcessEvents(base::Clock::time_point deadline, const MessageHandler& handler);
  // Keeps sending until the peers have received everything, at most for the given time.
  void FinishSending(base::milliseconds timeout);
  // Wakes the thread that runs the transport, which then sends queued messages. Any thread may
  // call.
  void WakeThread() { wakeFunction_(); }
  // Returns a function that wakes the transport's thread. The function can still be called after
  // the transport has been destroyed.
  const std::function<void()>& wakeFunction() const { return wakeFunction_; }

 private:
  std::shared_ptr<Connection> TryConnect(uint32_t key, const PeerAddress& peer, bool tcpOnly,
                                         const std::atomic<bool>& stop,
                                         const ConnectionOpener& open) const;
  // Returns false if the peer doesn't answer the open request in time.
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
