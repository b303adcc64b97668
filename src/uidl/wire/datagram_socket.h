// The kit's socket: datagrams over IPv4, also where only IPv6 leads there.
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
  // Several at once, which costs less. The number of those that went out.
  size_t Send(std::span<const std::string> datagrams, const sockaddr_in& to);

  // Takes what has come by now, a number of datagrams at once.
  class Reader {
   public:
    Reader();
    // Calls back with each, and where it comes from.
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

  // Some networks carry IPv6 alone and lead to IPv4 hosts through a prefix.
  void UsePrefix(bool uses) { usesPrefix_ = uses; }

 private:
  // An IPv4 address as the socket wants it.
  struct Address {
    sockaddr_storage storage;
    socklen_t size;
  };
  Address Map(const sockaddr_in& address) const;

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
