#include "base/udp.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace base {
namespace {

constexpr size_t kMaxDatagramSize = 2048;
constexpr milliseconds kPollInterval{50};  // how often a waiting thread checks its stop flag
// Receive still returns datagrams that it finds in the socket's buffer up to this long after the
// deadline. On a busy machine, they may have arrived in time.
constexpr milliseconds kGracePeriod{200};

sockaddr_in GetBoundAddress(const Socket& socket) {
  sockaddr_in local{};
  socklen_t size = sizeof local;
  getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&local), &size);
  return local;
}

bool IsBroadcastOrMulticast(const sockaddr_in& address) {
  const in_addr_t host = ntohl(address.sin_addr.s_addr);
  return host == INADDR_BROADCAST || IN_MULTICAST(host);
}

// Returns all local networks. A broadcast or multicast must be sent to each of them, because the
// system itself would choose only one.
//
// If there is no local network, returns one entry that contains only zeros. The system then chooses
// the network.
std::vector<LocalNetwork> GetNetworksForMulticast() {
  std::vector<LocalNetwork> networks = GetLocalNetworks();
  if (networks.empty()) networks.emplace_back();
  return networks;
}

// Sends a datagram to one network. The datagram's sender address is this machine's address in this
// network, so that hosts in the network can answer.
bool SendThroughNetwork(const LocalNetwork& network, int fd, std::string_view data,
                        const sockaddr_in& destination) {
  const in_pktinfo packetInfo{.ipi_ifindex = network.interface, .ipi_spec_dst = network.address};
  iovec content{const_cast<char*>(data.data()), data.size()};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(in_pktinfo))] = {};
  msghdr message{};
  message.msg_name = const_cast<sockaddr_in*>(&destination);
  message.msg_namelen = sizeof destination;
  message.msg_iov = &content;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  cmsghdr* const option = CMSG_FIRSTHDR(&message);
  option->cmsg_level = IPPROTO_IP;
  option->cmsg_type = IP_PKTINFO;
  option->cmsg_len = CMSG_LEN(sizeof(in_pktinfo));
  std::memcpy(CMSG_DATA(option), &packetInfo, sizeof packetInfo);
  return sendmsg(fd, &message, 0) == static_cast<ssize_t>(data.size());
}

}  // namespace

std::vector<LocalNetwork> GetLocalNetworks() {
  std::vector<LocalNetwork> networks;
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return networks;
  for (const ifaddrs* entry = interfaces; entry; entry = entry->ifa_next) {
    if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || !entry->ifa_netmask) continue;
    if (!(entry->ifa_flags & IFF_UP) || entry->ifa_flags & IFF_LOOPBACK) continue;
    const auto address = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr;
    const auto mask = reinterpret_cast<const sockaddr_in*>(entry->ifa_netmask)->sin_addr;
    networks.push_back({.interface = static_cast<int>(if_nametoindex(entry->ifa_name)),
                        .address = address,
                        .broadcast = {address.s_addr | ~mask.s_addr}});
  }
  freeifaddrs(interfaces);
  return networks;
}

sockaddr_in FindLocalAddressFor(const sockaddr_in& destination) {
  const Socket probe(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  // For a UDP socket, connect() sends nothing. It only chooses the socket's local address.
  connect(probe.fd(), reinterpret_cast<const sockaddr*>(&destination), sizeof destination);
  return GetBoundAddress(probe);
}

Socket OpenUdp(int family, uint16_t port) {
  Socket opened(socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!opened) return opened;
  const int on = 1;
  setsockopt(opened.fd(), SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
  if (port != 0) setsockopt(opened.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // A large buffer for bursts of datagrams. The system may reduce the size.
  const int bufferSize = 4 << 20;
  setsockopt(opened.fd(), SOL_SOCKET, SO_RCVBUF, &bufferSize, sizeof bufferSize);
  sockaddr_storage local{};
  local.ss_family = family;
  if (family == AF_INET6) {
    const int off = 0;
    setsockopt(opened.fd(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    reinterpret_cast<sockaddr_in6&>(local).sin6_port = htons(port);
  } else {
    reinterpret_cast<sockaddr_in&>(local).sin_port = htons(port);
  }
  const socklen_t size = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
  if (bind(opened.fd(), reinterpret_cast<const sockaddr*>(&local), size) != 0) opened.Close();
  return opened;
}

uint16_t UdpSocket::port() const {
  return ntohs(GetBoundAddress(socket_).sin_port);
}

bool UdpSocket::JoinMulticastGroup(const sockaddr_in& group) {
  bool joined = false;
  for (const LocalNetwork& network : GetNetworksForMulticast()) {
    const ip_mreqn membership{group.sin_addr, {INADDR_ANY}, network.interface};
    joined |= setsockopt(socket_.fd(), IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership,
                         sizeof membership) == 0;
  }
  return joined;
}

bool UdpSocket::Send(std::string_view data, const sockaddr_in& destination) {
  if (IsBroadcastOrMulticast(destination)) {
    bool sent = false;
    for (const LocalNetwork& network : GetNetworksForMulticast())
      sent |= SendThroughNetwork(network, socket_.fd(), data, destination);
    return sent;
  }
  return sendto(socket_.fd(), data.data(), data.size(), 0,
                reinterpret_cast<const sockaddr*>(&destination),
                sizeof destination) == static_cast<ssize_t>(data.size());
}

std::optional<Datagram> UdpSocket::Receive(Clock::time_point deadline,
                                           const std::atomic<bool>* stop) {
  while (!(stop && *stop)) {
    const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now());
    // Check the time even if there are more datagrams. Otherwise, a host that sends datagrams
    // without a pause could keep the caller busy forever.
    if (left < -kGracePeriod) return std::nullopt;
    if (!WaitUntilReadable(socket_.fd(), std::clamp(left, milliseconds(0), kPollInterval))) {
      if (left.count() <= 0) return std::nullopt;
      continue;
    }
    Datagram datagram{std::string(kMaxDatagramSize, '\0'), {}};
    socklen_t size = sizeof datagram.from;
    const ssize_t length = recvfrom(socket_.fd(), datagram.data.data(), datagram.data.size(), 0,
                                    reinterpret_cast<sockaddr*>(&datagram.from), &size);
    if (length <= 0) continue;
    datagram.data.resize(length);
    return datagram;
  }
  return std::nullopt;
}

}  // namespace base
