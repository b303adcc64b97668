// Datagrams.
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

// The address of this machine from which datagrams to that one leave. Its port says nothing.
sockaddr_in LocalAddress(const sockaddr_in& to);

// An address of this machine in a network that others are in.
struct LocalNetwork {
  int interface;
  in_addr address;
  in_addr broadcast;  // of everybody there
};
std::vector<LocalNetwork> LocalNetworks();

// A socket that may broadcast. An IPv6 one reaches IPv4 hosts too. Port 0: a free one; another port
// can be shared with other programs that listen on it.
Socket OpenUdp(int family, uint16_t port);

// An IPv4 socket of this kind.
class UdpSocket {
 public:
  explicit UdpSocket(uint16_t port = 0) : socket_(OpenUdp(AF_INET, port)) {}

  explicit operator bool() const { return bool(socket_); }
  int fd() const { return socket_.fd(); }
  uint16_t port() const;

  bool JoinGroup(const sockaddr_in& group);
  // What is for everyone or for a group goes to all local networks of this machine.
  bool Send(std::string_view data, const sockaddr_in& to);

  // The next datagram that isn't empty; none by the deadline or once *stop has become true.
  std::optional<Datagram> Receive(Clock::time_point deadline,
                                  const std::atomic<bool>* stop = nullptr);

 private:
  Socket socket_;
};

}  // namespace base
