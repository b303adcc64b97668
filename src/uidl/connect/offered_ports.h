// Additional UDP ports that this machine offers to the peer for hole punching. The peer has to
// guess the public port of one of them, so the more ports there are, the sooner it succeeds.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "uidl/endpoint.h"

namespace uidl {

class OfferedPort final : public MessageTransport,
                          public std::enable_shared_from_this<OfferedPort> {
 public:
  OfferedPort();

  int fd() const { return socket_.fd(); }
  bool isFoundByPeer() const { return isFoundByPeer_; }
  bool Send(const Message& message, const sockaddr_in& to) override;
  // Sends punch messages that make this side's router accept packets from the peer. Their low TTL
  // (time to live) keeps them from reaching the peer's router, which could block this machine
  // because of the many packets.
  void PunchHolesWithLowTtl(const std::vector<sockaddr_in>& addresses, const Message& punchMessage);
  // Receives a message and passes it to the endpoint.
  void ForwardMessageTo(Endpoint& endpoint);

 private:
  const base::Socket socket_;
  std::atomic<bool> isFoundByPeer_ = false;
  std::mutex mutex_;  // locked while sending, because PunchHolesWithLowTtl changes the socket's TTL
};

// Opens the additional ports, and passes the messages that arrive there to the endpoint. When
// several peers have to guess a port at the same time, they are offered the same ports, because the
// number of open sockets in a process is limited. A port is closed when no PortSearch and no
// session uses it any more.
class OfferedPorts {
 public:
  using Ports = std::vector<std::shared_ptr<OfferedPort>>;

  static std::shared_ptr<OfferedPorts> GetForEndpoint(const std::shared_ptr<Endpoint>& endpoint);
  explicit OfferedPorts(std::shared_ptr<Endpoint> endpoint);
  ~OfferedPorts();

  Ports OpenMissingPorts();

 private:
  void ForwardMessagesUntilStopped();

  const std::shared_ptr<Endpoint> endpoint_;
  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool stop_ = false;
  Ports ports_;

  std::thread thread_;
};

}  // namespace uidl
