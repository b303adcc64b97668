// The sockets of one link: one for all its datagrams, and one for each connection over TCP.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/socket.h"
#include "p2p_link/link/connection.h"

namespace p2p_link {

// A port of 0: the peer doesn't listen there.
struct PeerAddress {
  in_addr ip{};
  uint16_t udpPort = 0;
  uint16_t tcpPort = 0;

  // These are ports of relays, which are worth more than one try.
  int attempts() const { return tcpPort == 19999 || tcpPort == 9000 ? 4 : 1; }

  sockaddr_in udp() const { return {AF_INET, htons(udpPort), ip, {}}; }
  sockaddr_in tcp() const { return {AF_INET, htons(tcpPort), ip, {}}; }
};

// One thread at a time serves it: the one that connects, later the link's own. The others only send
// on its connections.
class Transport {
 public:
  // Whoever sets *stop wakes the transport, and no connecting goes on. Datagrams come to this port when
  // it is free, else to any.
  explicit Transport(const std::atomic<bool>& stop, uint16_t udpPort = 0);

  // False when the system had no sockets left: nobody can wake whoever serves it.
  bool isSound() const { return udp_ && *wake_; }

  // Opens a connection by datagrams or, when that fails, over TCP. Null when the peer can't be
  // reached. What comes on other connections meanwhile is lost.
  std::shared_ptr<Connection> Connect(uint32_t key, const PeerAddress& peer, bool tcpOnly);
  // The same for threads that don't serve the transport. The function waits until the connection is
  // open, and returns false when it isn't by the limit.
  using Opener = std::function<bool(const std::shared_ptr<Connection>&, base::milliseconds limit)>;
  std::shared_ptr<Connection> Connect(uint32_t key, const PeerAddress& peer, bool tcpOnly,
                                      const std::atomic<bool>& stop, const Opener& open) const;
  // Ends all other connections. Null: every one.
  void KeepOnly(const std::shared_ptr<Connection>& connection);

  // For connections that others open.
  void Add(std::shared_ptr<Connection> connection) {
    connections_.push_back(std::move(connection));
  }
  // The oldest one that fits and goes on; null if there is none.
  std::shared_ptr<Connection> Find(const std::function<bool(const Connection&)>& fits) const;
  const std::vector<std::shared_ptr<Connection>>& connections() const { return connections_; }
  size_t CountConnections() const;  // that go on
  // Those that have ended, which are gone then.
  std::vector<std::shared_ptr<Connection>> TakeEnded();
  int udpSocket() const { return udp_.fd(); }
  // Calls whenever there is something to read from another socket.
  void Watch(int fd, std::function<void()> onReadable) {
    watched_.push_back({fd, std::move(onReadable)});
  }

  void SendDatagram(std::string_view datagram, const sockaddr_in& to);
  // Where datagrams to that address come from, as this machine sees it.
  sockaddr_in LocalAddress(const sockaddr_in& to) const;

  // Leaves the messages of connections with their peers, until it is over.
  void HoldMessages(bool on) { isHolding_ = on; }
  // Waits for something to come, until the deadline at the latest, and hands it out.
  void Serve(base::Clock::time_point deadline, const Receiver& receiver);
  // Goes on until the peers have got everything, until the limit at the latest.
  void Finish(base::milliseconds limit);
  // Makes the serving thread look again at what is to be sent. Any thread.
  void Wake() { waker_(); }
  // Does the same, also for those who outlive the transport.
  const std::function<void()>& waker() const { return waker_; }

 private:
  std::shared_ptr<Connection> TryConnect(uint32_t key, const PeerAddress& peer, bool tcpOnly,
                                         const std::atomic<bool>& stop, const Opener& open) const;
  // False when the peer doesn't answer the open request.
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
