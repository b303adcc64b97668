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
  int attempts() const { return tcpPort == 19999 || tcpPort == 9000 ? 4 : 1; }

  sockaddr_in udp() const { return {AF_INET, htons(udpPort), ip, {}}; }
  sockaddr_in tcp() const { return {AF_INET, htons(tcpPort), ip, {}}; }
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
  bool isSound() const { return udp_ && *wake_; }

  // Opens a connection over UDP or, if that fails, over TCP. Returns null if the peer can't be
  // reached. Messages that arrive on other connections meanwhile are lost.
  std::shared_ptr<Connection> Connect(uint32_t key, const PeerAddress& peer, bool tcpOnly);
  // Opens a connection for a thread that doesn't run the transport. That thread must provide a
  // function that waits until the connection is open, and that returns false after the time limit.
  using Opener = std::function<bool(const std::shared_ptr<Connection>&, base::milliseconds limit)>;
  std::shared_ptr<Connection> Connect(uint32_t key, const PeerAddress& peer, bool tcpOnly,
                                      const std::atomic<bool>& stop, const Opener& open) const;
  // Closes all connections except this one. Null closes all connections.
  void KeepOnly(const std::shared_ptr<Connection>& connection);

  // Adds a connection that a peer has opened.
  void Add(std::shared_ptr<Connection> connection) {
    connections_.push_back(std::move(connection));
  }
  // Returns the oldest open or opening connection for which the function returns true, or null.
  std::shared_ptr<Connection> Find(const std::function<bool(const Connection&)>& fits) const;
  const std::vector<std::shared_ptr<Connection>>& connections() const { return connections_; }
  size_t CountConnections() const;  // connections that aren't closed
  // Removes and returns the closed connections.
  std::vector<std::shared_ptr<Connection>> TakeEnded();
  int udpSocket() const { return udp_.fd(); }
  // Calls onReadable whenever this socket has data to read.
  void Watch(int fd, std::function<void()> onReadable) {
    watched_.push_back({fd, std::move(onReadable)});
  }

  void SendDatagram(std::string_view datagram, const sockaddr_in& to);
  // Returns the local address from which datagrams to this destination are sent.
  sockaddr_in LocalAddress(const sockaddr_in& to) const;

  // While receiving is paused, messages stay in the peer's send queue.
  void HoldMessages(bool on) { isHolding_ = on; }
  // Waits until messages arrive, at most until the deadline, and passes them to the handler. Also
  // sends everything that is due.
  void Serve(base::Clock::time_point deadline, const Receiver& receiver);
  // Keeps sending until the peers have received everything, at most for the given time.
  void Finish(base::milliseconds limit);
  // Wakes the thread that runs the transport, which then sends queued messages. Any thread may
  // call.
  void Wake() { waker_(); }
  // Returns a function that wakes the transport's thread. The function can still be called after
  // the transport has been destroyed.
  const std::function<void()>& waker() const { return waker_; }

 private:
  std::shared_ptr<Connection> TryConnect(uint32_t key, const PeerAddress& peer, bool tcpOnly,
                                         const std::atomic<bool>& stop, const Opener& open) const;
  // Returns false if the peer doesn't answer the open request in time.
  bool Open(const std::shared_ptr<Connection>& connection, base::milliseconds limit);
  void ReadDatagrams(const Receiver& receiver);
  void DeliverMessages(const Receiver& receiver);

  const std::atomic<bool>& stop_;
  const base::Socket udp_;
  const std::shared_ptr<const base::Socket> wake_;
  const std::function<void()> waker_;
  std::vector<std::shared_ptr<Connection>> connections_;
  bool isHolding_ = false;
  struct Watched {
    int fd;
    std::function<void()> onReadable;
  };
  std::vector<Watched> watched_;
};

}  // namespace p2p_link
