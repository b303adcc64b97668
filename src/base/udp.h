// UDP sockets, and the local networks that this machine is connected to.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/socket.h"

namespace base {

struct Datagram {
  std::string data;
  sockaddr_in from;
};

// Returns the local IP address that this machine uses to send to the destination. The port in the
// result has no meaning.
sockaddr_in FindLocalAddressFor(const sockaddr_in& destination);

// A network that this machine is connected to, without the loopback network.
struct LocalNetwork {
  int interface;      // index of the network interface
  in_addr address;    // this machine's address in the network
  in_addr broadcast;  // the network's broadcast address
};
std::vector<LocalNetwork> LocalNetworks();

// Opens a UDP socket that can also send broadcasts. The family is AF_INET or AF_INET6; an IPv6
// socket reaches IPv4 hosts too. Port 0 stands for any free port. Other programs can use the given
// port at the same time. Returns an empty Socket on failure.
Socket OpenUdp(int family, uint16_t port);

// An IPv4 UDP socket.
class UdpSocket {
 public:
  explicit UdpSocket(uint16_t port = 0) : socket_(OpenUdp(AF_INET, port)) {}

  explicit operator bool() const { return bool(socket_); }
  int fd() const { return socket_.fd(); }
  uint16_t port() const;

  bool JoinMulticastGroup(const sockaddr_in& group);
  // Sends a datagram. Broadcasts and multicasts are sent to all local networks of this machine.
  bool Send(std::string_view data, const sockaddr_in& destination);

  // Waits for the next datagram that isn't empty. Returns nullopt at the deadline, or soon after
  // *stop has become true.
  std::optional<Datagram> Receive(Clock::time_point deadline,
                                  const std::atomic<bool>* stop = nullptr);

 private:
  Socket socket_;
};

}  // namespace base
