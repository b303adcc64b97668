#include "uidl/wire/datagram_socket.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "base/udp.h"

namespace uidl {
namespace {

// The first 12 bytes of an IPv6 address that contains an IPv4 address, ::ffff:0:0/96.
constexpr uint8_t kMappedPrefix[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
// The first 12 bytes of an IPv6 address that reaches an IPv4 host through NAT64, 64:ff9b::/96.
constexpr uint8_t kNat64Prefix[12] = {0, 0x64, 0xFF, 0x9B};

}  // namespace

std::optional<MappedIpv4> ReadMappedIpv4(const in6_addr& address) {
  in_addr ip;
  std::memcpy(&ip, address.s6_addr + 12, sizeof ip);
  if (std::ranges::equal(kMappedPrefix, std::span(address.s6_addr).first(12))) {
    return MappedIpv4{ip, false};
  }
  if (std::ranges::equal(kNat64Prefix, std::span(address.s6_addr).first(12))) {
    return MappedIpv4{ip, true};
  }
  return std::nullopt;
}

DatagramSocket::DatagramSocket(uint16_t port) : socket_(base::OpenUdp(AF_INET6, port)) {
  isV6_ = bool(socket_);
  if (!socket_) socket_ = base::OpenUdp(AF_INET, port);
}

uint16_t DatagramSocket::port() const {
  sockaddr_storage local{};
  socklen_t size = sizeof local;
  getsockname(socket_.fd(), reinterpret_cast<sockaddr*>(&local), &size);
  return ntohs(isV6_ ? reinterpret_cast<const sockaddr_in6&>(local).sin6_port
                     : reinterpret_cast<const sockaddr_in&>(local).sin_port);
}

// The new socket takes over the file descriptor of the old socket. A thread that is sending at this
// moment uses either the old or the new socket, but never an invalid descriptor.
bool DatagramSocket::Reopen(uint16_t port) {
  const base::Socket newSocket = base::OpenUdp(isV6_ ? AF_INET6 : AF_INET, port);
  if (!newSocket || dup3(newSocket.fd(), socket_.fd(), O_CLOEXEC) < 0) return false;
  usesNat64_ = false;
  return true;
}

DatagramSocket::Address DatagramSocket::MapToSocketFamily(const sockaddr_in& address) const {
  Address mapped{};
  if (!isV6_) {
    reinterpret_cast<sockaddr_in&>(mapped.storage) = address;
    mapped.size = sizeof address;
    return mapped;
  }
  auto& six = reinterpret_cast<sockaddr_in6&>(mapped.storage);
  six.sin6_family = AF_INET6;
  six.sin6_port = address.sin_port;
  std::memcpy(six.sin6_addr.s6_addr, usesNat64_ ? kNat64Prefix : kMappedPrefix, 12);
  std::memcpy(six.sin6_addr.s6_addr + 12, &address.sin_addr, sizeof address.sin_addr);
  mapped.size = sizeof six;
  return mapped;
}

bool DatagramSocket::Send(std::string_view data, const sockaddr_in& to) {
  const Address address = MapToSocketFamily(to);
  return sendto(socket_.fd(), data.data(), data.size(), 0,
                reinterpret_cast<const sockaddr*>(&address.storage),
                address.size) == static_cast<ssize_t>(data.size());
}

size_t DatagramSocket::Send(std::span<const std::string> datagrams, const sockaddr_in& to) {
  Address address = MapToSocketFamily(to);
  std::vector<iovec> parts(datagrams.size());
  std::vector<mmsghdr> headers(datagrams.size());
  for (size_t i = 0; i < datagrams.size(); ++i) {
    parts[i] = {const_cast<char*>(datagrams[i].data()), datagrams[i].size()};
    headers[i].msg_hdr = {&address.storage, address.size, &parts[i], 1, nullptr, 0, 0};
  }
  size_t sent = 0;
  while (sent < headers.size()) {
    const int more = sendmmsg(socket_.fd(), &headers[sent], headers.size() - sent, 0);
    if (more <= 0) break;
    sent += more;
  }
  return sent;
}

DatagramSocket::Reader::Reader() : buffers_(kMaxDatagrams) {}

size_t DatagramSocket::Reader::ReceiveDatagrams(DatagramSocket& socket) {
  for (size_t i = 0; i < kMaxDatagrams; ++i) {
    bufferRanges_[i] = {buffers_[i].data(), buffers_[i].size()};
    headers_[i].msg_hdr = {&senders_[i], sizeof senders_[i], &bufferRanges_[i], 1, nullptr, 0, 0};
  }
  const int count = recvmmsg(socket.fd(), headers_.data(), kMaxDatagrams, MSG_DONTWAIT, nullptr);
  return std::max(count, 0);
}

// Returns the sender of a received datagram, or nullopt if it has no IPv4 address.
std::optional<sockaddr_in> DatagramSocket::Reader::DatagramSenderAddress(size_t index) const {
  if (senders_[index].ss_family == AF_INET)
    return reinterpret_cast<const sockaddr_in&>(senders_[index]);
  const auto& six = reinterpret_cast<const sockaddr_in6&>(senders_[index]);
  const auto mapped = ReadMappedIpv4(six.sin6_addr);
  if (!mapped) return std::nullopt;
  return sockaddr_in{AF_INET, six.sin6_port, mapped->address, {}};
}

}  // namespace uidl
