// Additional UDP ports, from which this side sends punch messages. The more ports it uses, the
// sooner the peer guesses one of the public ports that the router has given them.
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
  bool isFoundByDevice() const { return isFoundByDevice_; }
  bool Send(const Message& message, const sockaddr_in& to) override;
  // Sends punch messages that open this side's router, but expire on their way. They must not
  // arrive at the peer's router, which could block this machine because of so many packets.
  void PunchWithLowTtl(const std::vector<sockaddr_in>& addresses, const Message& punchMessage);
  // Receives a message and passes it to the endpoint.
  void ReceiveMessage(Endpoint& endpoint);

 private:
  const base::Socket socket_;
  std::atomic<bool> isFoundByDevice_ = false;
  std::mutex mutex_;  // locked while sending, since the TTL (time to live) of packets is changed
};

// The offered ports of an endpoint. All its port searches share them, because the number of open
// sockets in a process is limited. A port stays open while a search or a session uses it.
class OfferedPorts {
 public:
  using Ports = std::vector<std::shared_ptr<OfferedPort>>;

  static std::shared_ptr<OfferedPorts> GetForEndpoint(const std::shared_ptr<Endpoint>& endpoint);
  explicit OfferedPorts(std::shared_ptr<Endpoint> endpoint);
  ~OfferedPorts();

  Ports GetPorts();

 private:
  void RunThread();

  const std::shared_ptr<Endpoint> endpoint_;
  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool stop_ = false;
  Ports ports_;

  std::thread thread_;
};

}  // namespace uidl
