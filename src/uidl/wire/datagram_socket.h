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

// A UDP socket that can be replaced while other threads are sending.
class DatagramSocket {
 public:
  // Opens a socket on this port, or on any free port if "port" is 0. If that fails, operator bool
  // returns false.
  explicit DatagramSocket(uint16_t port);

  explicit operator bool() const { return bool(socket_); }
  int fd() const { return socket_.fd(); }
  uint16_t port() const;
  // Replaces the socket with a new socket on this port. Returns false and keeps the old socket if
  // that fails.
  bool Reopen(uint16_t port);

  bool Send(std::string_view data, const sockaddr_in& to);
  // Sends several datagrams, which is faster than sending one at a time. Returns how many were
  // sent.
  size_t Send(std::span<const std::string> datagrams, const sockaddr_in& to);

  // Receives up to 32 datagrams with a single system call.
  class Reader {
   public:
    Reader();
    // Calls a function for each datagram that has arrived, with the datagram's data and sender.
    // Doesn't wait for more datagrams.
    template <class Call>
    void Read(DatagramSocket& socket, Call callback) {
      const size_t count = ReceiveDatagrams(socket);
      for (size_t i = 0; i < count; ++i) {
        if (const auto from = DatagramSenderAddress(i))
          callback(std::string_view(buffers_[i].data(), DatagramSize(i)), *from);
      }
    }

   private:
    static constexpr size_t kMaxDatagrams = 32;
    static constexpr size_t kMaxDatagramSize = 2048;

    size_t ReceiveDatagrams(DatagramSocket& socket);
    size_t DatagramSize(size_t index) const { return headers_[index].msg_len; }
    std::optional<sockaddr_in> DatagramSenderAddress(size_t index) const;

    std::vector<std::array<char, kMaxDatagramSize>> buffers_;
    std::array<sockaddr_storage, kMaxDatagrams> senders_;
    std::array<iovec, kMaxDatagrams> bufferRanges_;
    std::array<mmsghdr, kMaxDatagrams> headers_;
  };

  // Sets whether IPv4 hosts must be reached through NAT64. This is necessary in networks that have
  // only IPv6.
  void SetNat64Enabled(bool isEnabled) { usesNat64_ = isEnabled; }

 private:
  // The address of an IPv4 host in the form that the socket needs. For an IPv6 socket, this is an
  // IPv6 address that contains the IPv4 address.
  struct Address {
    sockaddr_storage storage;
    socklen_t size;
  };
  Address MapToSocketFamily(const sockaddr_in& address) const;

  base::Socket socket_;
  std::atomic<bool> isV6_ = false;
  std::atomic<bool> usesNat64_ = false;
};

// An IPv4 address that was embedded in an IPv6 address.
struct MappedIpv4 {
  in_addr address;
  bool isNat64;  // true if the IPv6 address has the prefix for NAT64
};
// Returns the IPv4 address that is embedded in an IPv6 address, or nullopt if there is none.
std::optional<MappedIpv4> ReadMappedIpv4(const in6_addr& address);

}  // namespace uidl
