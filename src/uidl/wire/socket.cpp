#include "uidl/wire/socket.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace uidl {
namespace {

constexpr uint8_t kMappedPrefix[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};  // ::ffff:
constexpr uint8_t kNetworkPrefix[12] = {0, 0x64, 0xFF, 0x9B};                      // 64:ff9b::

base::Socket Open(int family, uint16_t port) {
  base::Socket opened(socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!opened) return opened;
  const int on = 1;
  const int off = 0;
  setsockopt(opened.fd(), SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
  if (port != 0) setsockopt(opened.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // For bursts; the system gives as much of it as it allows.
  const int room = 4 << 20;
  setsockopt(opened.fd(), SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
  sockaddr_storage local{};
  local.ss_family = family;
  if (family == AF_INET6) {
    setsockopt(opened.fd(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    reinterpret_cast<sockaddr_in6&>(local).sin6_port = htons(port);
  } else {
    reinterpret_cast<sockaddr_in&>(local).sin_port = htons(port);
  }
  const socklen_t size = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
  if (bind(opened.fd(), reinterpret_cast<const sockaddr*>(&local), size) != 0) opened.Close();
  return opened;
}

}  // namespace

std::optional<Mapped> ReadMapped(const in6_addr& address) {
  in_addr ip;
  std::memcpy(&ip, address.s6_addr + 12, sizeof ip);
  if (std::ranges::equal(kMappedPrefix, std::span(address.s6_addr).first(12))) {
    return Mapped{ip, false};
  }
  if (std::ranges::equal(kNetworkPrefix, std::span(address.s6_addr).first(12))) {
    return Mapped{ip, true};
  }
  return std::nullopt;
}

DatagramSocket::DatagramSocket(uint16_t port) : socket_(Open(AF_INET6, port)) {
  isV6_ = bool(socket_);
  if (!socket_) socket_ = Open(AF_INET, port);
}

uint16_t DatagramSocket::port() const {
  sockaddr_storage local{};
  socklen_t size = sizeof local;
  getsockname(socket_.fd(), reinterpret_cast<sockaddr*>(&local), &size);
  return ntohs(isV6_ ? reinterpret_cast<const sockaddr_in6&>(local).sin6_port
                     : reinterpret_cast<const sockaddr_in&>(local).sin_port);
}

// Those who send meanwhile use one or the other: the descriptor stays the same.
bool DatagramSocket::Reopen(uint16_t port) {
  const base::Socket fresh = Open(isV6_ ? AF_INET6 : AF_INET, port);
  usesPrefix_ = false;
  return fresh && dup3(fresh.fd(), socket_.fd(), O_CLOEXEC) >= 0;
}

bool DatagramSocket::Send(std::string_view data, const sockaddr_in& to) {
  sockaddr_in6 mapped{};
  const auto* address = reinterpret_cast<const sockaddr*>(&to);
  socklen_t size = sizeof to;
  if (isV6_) {
    mapped.sin6_family = AF_INET6;
    mapped.sin6_port = to.sin_port;
    std::memcpy(mapped.sin6_addr.s6_addr, usesPrefix_ ? kNetworkPrefix : kMappedPrefix, 12);
    std::memcpy(mapped.sin6_addr.s6_addr + 12, &to.sin_addr, sizeof to.sin_addr);
    address = reinterpret_cast<const sockaddr*>(&mapped);
    size = sizeof mapped;
  }
  return sendto(socket_.fd(), data.data(), data.size(), 0, address, size) ==
         static_cast<ssize_t>(data.size());
}

std::optional<size_t> DatagramSocket::Receive(std::span<char> room, sockaddr_in& from) {
  sockaddr_storage sender{};
  socklen_t size = sizeof sender;
  const ssize_t length = recvfrom(socket_.fd(), room.data(), room.size(), MSG_DONTWAIT,
                                  reinterpret_cast<sockaddr*>(&sender), &size);
  if (length < 0) return std::nullopt;
  if (sender.ss_family == AF_INET) {
    from = reinterpret_cast<const sockaddr_in&>(sender);
    return length;
  }
  const auto& sender6 = reinterpret_cast<const sockaddr_in6&>(sender);
  const auto mapped = ReadMapped(sender6.sin6_addr);
  if (!mapped) return 0;
  from = {AF_INET, sender6.sin6_port, mapped->address, {}};
  return length;
}

}  // namespace uidl
