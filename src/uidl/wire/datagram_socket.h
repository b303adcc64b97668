// The UDP socket of an endpoint. It reaches IPv4 hosts even if the network has only IPv6.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <atomic>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/socket.h"

namespace uidl {

// Any thread can send, even while another thread replaces the socket.
class DatagramSocket {
 public:
  // Opens a socket on this port, or on any free port if it is 0. If that fails, the object converts
  // to false.
  explicit DatagramSocket(uint16_t port);

  explicit operator bool() const { return bool(socket_); }
  int fd() const { return socket_.fd(); }
  uint16_t port() const;
  // Replaces the socket by one on another port. Returns false and keeps the old socket if that
  // fails.
  bool Reopen(uint16_t port);

  bool Send(std::string_view data, const sockaddr_in& to);
  // Sends several datagrams, which is faster than sending one at a time. Returns how many were
  // sent.
  size_t Send(std::span<const std::string> datagrams, const sockaddr_in& to);

  // Receives up to 32 datagrams with a single system call.
  class Reader {
   public:
    Reader();
    // Calls a function for each datagram that has arrived, with its data and its sender. Doesn't
    // wait.
    template <class Call>
    void Read(DatagramSocket& socket, Call call) {
      const size_t count = Receive(socket);
      for (size_t i = 0; i < count; ++i) {
        if (const auto from = Sender(i)) call(std::string_view(rooms_[i].data(), Length(i)), *from);
      }
    }

   private:
    static constexpr size_t kAtOnce = 32;
    static constexpr size_t kLongest = 2048;

    size_t Receive(DatagramSocket& socket);
    size_t Length(size_t i) const { return heads_[i].msg_len; }
    std::optional<sockaddr_in> Sender(size_t i) const;

    std::vector<std::array<char, kLongest>> rooms_;
    std::array<sockaddr_storage, kAtOnce> senders_;
    std::array<iovec, kAtOnce> parts_;
    std::array<mmsghdr, kAtOnce> heads_;
  };

  // Sets whether IPv4 hosts are reached through NAT64, because the network has only IPv6.
  void UsePrefix(bool uses) { usesPrefix_ = uses; }

 private:
  // An IPv4 address in the form that the socket needs, which may be an IPv6 address.
  struct Address {
    sockaddr_storage storage;
    socklen_t size;
  };
  Address Map(const sockaddr_in& address) const;

  base::Socket socket_;
  std::atomic<bool> isV6_ = false;
  std::atomic<bool> usesPrefix_ = false;
};

// An IPv4 address that was contained in an IPv6 address.
struct Mapped {
  in_addr address;
  bool hasPrefix;  // the IPv6 address has the prefix of NAT64
};
// Returns nullopt if the IPv6 address contains no IPv4 address.
std::optional<Mapped> ReadMapped(const in6_addr& address);

}  // namespace uidl
