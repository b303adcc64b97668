// The kit's socket: datagrams over IPv4, also where only IPv6 leads there.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <optional>
#include <span>
#include <string_view>

#include "base/socket.h"

namespace uidl {

// Any thread may send, also while another one reopens it.
class DatagramSocket {
 public:
  // Port 0: any. Without a socket it is false.
  explicit DatagramSocket(uint16_t port);

  explicit operator bool() const { return bool(socket_); }
  int fd() const { return socket_.fd(); }
  uint16_t port() const;
  // In place of the present one. False when there is none to be had; then that one stays.
  bool Reopen(uint16_t port);

  bool Send(std::string_view data, const sockaddr_in& to);
  // What has come by now: its length, which may be 0, and where from. Nothing otherwise.
  std::optional<size_t> Receive(std::span<char> room, sockaddr_in& from);

  // Some networks carry IPv6 alone and lead to IPv4 hosts through a prefix.
  void UsePrefix(bool uses) { usesPrefix_ = uses; }
  bool usesPrefix() const { return usesPrefix_; }

 private:
  base::Socket socket_;
  std::atomic<bool> isV6_ = false;
  std::atomic<bool> usesPrefix_ = false;
};

// The IPv4 host that an IPv6 address stands for, with and without such a prefix.
struct Mapped {
  in_addr address;
  bool hasPrefix;
};
std::optional<Mapped> ReadMapped(const in6_addr& address);

}  // namespace uidl
