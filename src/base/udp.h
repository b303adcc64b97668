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

// Returns the address that this machine uses as the sender address of datagrams to the destination.
// The port in the result has no meaning.
sockaddr_in FindLocalAddressFor(const sockaddr_in& destination);

// A local network to which this machine is connected.
struct LocalNetwork {
  int interface;      // index of the network interface
  in_addr address;    // this machine's address in the network
  in_addr broadcast;  // datagrams to this address reach all machines in the network
};

// Returns all networks to which this machine is connected, except the loopback network.
std::vector<LocalNetwork> GetLocalNetworks();

// Opens a UDP socket, which can also send broadcasts. Returns an empty Socket on failure. "family"
// is AF_INET for IPv4, or AF_INET6 for both IPv6 and IPv4. If the port is 0, the system chooses a
// free port.
Socket OpenUdp(int family, uint16_t port);

// Sends and receives datagrams over IPv4. A UdpSocket converts to false if it couldn't be opened.
class UdpSocket {
 public:
  explicit UdpSocket(uint16_t port = 0) : socket_(OpenUdp(AF_INET, port)) {}

  explicit operator bool() const { return bool(socket_); }
  int fd() const { return socket_.fd(); }
  uint16_t port() const;

  bool JoinMulticastGroup(const sockaddr_in& group);
  // Sends a datagram. If the destination is 255.255.255.255 or a multicast group, sends it to all
  // networks to which this machine is connected.
  bool Send(std::string_view data, const sockaddr_in& destination);

  // Waits for the next datagram and returns it. Ignores empty datagrams. Returns nullopt at the
  // deadline, or soon after *stop has become true.
  std::optional<Datagram> Receive(Clock::time_point deadline,
                                  const std::atomic<bool>* stop = nullptr);

 private:
  Socket socket_;
};

}  // namespace base
