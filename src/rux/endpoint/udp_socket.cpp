/*
 * Sends and receives datagrams through an IPv4 socket that it opens or takes over from the
 * application. On the way in, UDP_GRO lets the kernel join datagrams of one sender, and the
 * handler gets them in one buffer with their common size. On the way out, an Outbox gathers
 * datagrams for one address and passes them on with UDP_SEGMENT, or one at a time if that fails.
 * Failures to send aren't reported, so callers must expect any datagram to get lost.
 */
#include "rux/endpoint/udp_socket.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/udp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>

namespace rux {
namespace {

// Ignores failures, so a kernel without one of the options still gets a working socket.
void SetOption(int fd, int level, int name, int value) {
  setsockopt(fd, level, name, &value, sizeof value);
}

// If getsockname fails, the family stays 0. Adopt relies on this to refuse descriptors that aren't
// sockets.
sockaddr_in BoundAddress(int fd) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size);
  return address;
}

// The header only points to the arguments, so they must outlive its use.
msghdr MakeMessageHeader(sockaddr_in& address, iovec& data, std::span<char> control) {
  msghdr header{};
  header.msg_name = &address;
  header.msg_namelen = sizeof address;
  header.msg_iov = &data;
  header.msg_iovlen = 1;
  header.msg_control = control.data();
  header.msg_controllen = control.size();
  return header;
}

// Returns the address of the last network interface that other machines can reach. If there is
// none, returns the loopback address.
in_addr FindInterfaceAddress() {
  in_addr found{};
  ifaddrs* all = nullptr;
  if (getifaddrs(&all) != 0) return found;
  bool isReachable = false;
  for (const ifaddrs* one = all; one; one = one->ifa_next) {
    if (!one->ifa_addr || one->ifa_addr->sa_family != AF_INET) continue;
    if (!(one->ifa_flags & IFF_RUNNING)) continue;
    const bool isLoopback = one->ifa_flags & IFF_LOOPBACK;
    // A loopback address is kept only until a better one appears: lo, eth0, wlan0 gives the
    // address of wlan0, and so does eth0, wlan0, lo.
    if (isLoopback && isReachable) continue;
    isReachable = !isLoopback;
    found = reinterpret_cast<const sockaddr_in*>(one->ifa_addr)->sin_addr;
  }
  freeifaddrs(all);
  return found;
}

}  // namespace

std::shared_ptr<UdpSocket> UdpSocket::Bind(const char* ip, uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  if (ip && *ip) {
    const auto parsed = base::ParseIpv4(ip, port);
    if (!parsed) return nullptr;
    address = *parsed;
  }
  base::Socket socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket || bind(socket.fd(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
    return nullptr;
  }
  return std::shared_ptr<UdpSocket>(new UdpSocket(std::move(socket), false));
}

std::shared_ptr<UdpSocket> UdpSocket::Adopt(int fd) {
  // The check comes before base::Socket gets the descriptor, so a refused socket stays with the
  // caller.
  if (BoundAddress(fd).sin_family != AF_INET) return nullptr;
  return std::shared_ptr<UdpSocket>(new UdpSocket(base::Socket(fd), true));
}

UdpSocket::UdpSocket(base::Socket socket, bool isAdopted)
    : socket_(std::move(socket)),
      isAdopted_(isAdopted),
      stopEvent_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      boundAddress_(BoundAddress(fd())) {
  localAddress_ = boundAddress_;
  localAddress_.sin_family = AF_INET;
  // boundAddress_ keeps the wildcard address, while localAddress_ gets one that can be told to
  // others.
  if (localAddress_.sin_addr.s_addr == INADDR_ANY) localAddress_.sin_addr = FindInterfaceAddress();
  SetOption(fd(), SOL_SOCKET, SO_SNDBUF, 4 << 20);  // large buffers for bursts of packets
  SetOption(fd(), SOL_SOCKET, SO_RCVBUF, 4 << 20);
  SetOption(fd(), IPPROTO_IP, IP_TTL, 255);
  SetOption(fd(), IPPROTO_IP, IP_TOS, 0xFC);  // asks routers to give these packets priority
  SetDontFragment(false);
  SetOption(fd(), SOL_UDP, UDP_GRO, 1);
}

UdpSocket::~UdpSocket() {
  if (!staysOpen_) return;
  SetOption(fd(), SOL_UDP, UDP_GRO, 0);  // the application doesn't expect joined datagrams
  socket_.ReleaseFd();
}

bool UdpSocket::IsOwnAddress(const sockaddr_in& address) const {
  if (address.sin_port != boundAddress_.sin_port) return false;
  const in_addr_t ip = address.sin_addr.s_addr;
  return ip == localAddress_.sin_addr.s_addr || ip == htonl(INADDR_LOOPBACK);
}

// When on, the kernel refuses datagrams that are larger than the known path MTU. When off, it
// fragments them if needed.
void UdpSocket::SetDontFragment(bool isOn) {
  SetOption(fd(), IPPROTO_IP, IP_MTU_DISCOVER, isOn ? IP_PMTUDISC_DO : IP_PMTUDISC_WANT);
}

void UdpSocket::Send(std::string_view datagram, const sockaddr_in& to) {
  if (IsOwnAddress(to)) return;
  sendto(fd(), datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr*>(&to),
         sizeof to);
}

void UdpSocket::ReceiveUntilStopped(const Handler& handler) {
  const auto buffer = std::make_unique<char[]>(65536);
  pollfd sources[] = {{fd(), POLLIN, 0}, {stopEvent_.fd(), POLLIN, 0}};
  while (poll(sources, std::size(sources), -1) >= 0 || errno == EINTR) {
    // The event is never read, so it stays set. One Stop thus ends this loop in each receiving
    // thread, and later calls return too.
    if (sources[1].revents) return;
    sockaddr_in from{};
    iovec data{buffer.get(), 65536};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
    // Built anew for each datagram, because recvmsg overwrites the lengths in the header.
    msghdr message = MakeMessageHeader(from, data, control);
    // Another thread can have taken the datagram since poll returned. A blocking call would then
    // wait here and miss Stop.
    const ssize_t size = recvmsg(fd(), &message, MSG_DONTWAIT);
    if (size < 0) {
      // If the application has closed the socket, stop. Otherwise poll would return immediately
      // each time, and this loop would never end.
      if (errno == EBADF || errno == ENOTSOCK) return;
      continue;
    }
    // Without a UDP_GRO message, the buffer holds one datagram. An empty one is passed on with
    // size 1, so that a handler that advances by this size doesn't get 0.
    size_t datagramSize = std::max<size_t>(size, 1);
    for (cmsghdr* one = CMSG_FIRSTHDR(&message); one; one = CMSG_NXTHDR(&message, one)) {
      if (one->cmsg_level != SOL_UDP || one->cmsg_type != UDP_GRO) continue;
      int segment = 0;
      std::memcpy(&segment, CMSG_DATA(one), sizeof segment);
      if (segment > 0) datagramSize = segment;
    }
    // The view points into the buffer that the next datagram overwrites, so the handler must copy
    // what it keeps.
    handler(from, {buffer.get(), static_cast<size_t>(size)}, datagramSize);
  }
}

void UdpSocket::Stop() {
  eventfd_write(stopEvent_.fd(), 1);
}

void Outbox::AddDatagram(const std::shared_ptr<UdpSocket>& socket, std::string_view datagram,
                         const sockaddr_in& to) {
  constexpr size_t kMaxDatagrams = 60;
  constexpr size_t kMaxBytes = 65'000;
  // The kernel cuts a batch into equal pieces, of which only the last can be shorter. After 1,200,
  // 1,200 and 500 bytes, the size is 2,900 instead of 3 * 1,200, so the batch is complete and the
  // next datagram starts a new one. A datagram larger than the first also starts a new one.
  const bool fits = datagramCount_ > 0 && datagramCount_ < kMaxDatagrams && socket == socket_ &&
                    base::IsSameAddress(to, to_) && datagram.size() <= datagramSize_ &&
                    datagrams_.size() == datagramCount_ * datagramSize_ &&
                    datagrams_.size() + datagram.size() <= kMaxBytes;
  if (!fits) {
    // Must come before the assignments, because it sends the old batch with the old socket,
    // address and size.
    Flush();
    socket_ = socket;
    to_ = to;
    datagramSize_ = datagram.size();
  }
  datagrams_ += datagram;
  ++datagramCount_;
}

void Outbox::Flush() {
  if (datagramCount_ > 0 && socket_) datagramCount_ > 1 ? SendInOneCall() : SendOneByOne();
  datagrams_.clear();
  datagramCount_ = 0;
}

// Passes the size of the pieces in a control message: 2,900 bytes with a size of 1,200 leave as
// 1,200, 1,200 and 500. SendOneByOne cuts the batch in the same way.
void Outbox::SendInOneCall() {
  iovec data{datagrams_.data(), datagrams_.size()};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(uint16_t))] = {};
  const msghdr message = MakeMessageHeader(to_, data, control);
  cmsghdr* segment = CMSG_FIRSTHDR(&message);
  segment->cmsg_level = SOL_UDP;
  segment->cmsg_type = UDP_SEGMENT;
  segment->cmsg_len = CMSG_LEN(sizeof(uint16_t));
  const auto each = static_cast<uint16_t>(datagramSize_);
  std::memcpy(CMSG_DATA(segment), &each, sizeof each);
  // Some kernels and networks can't send several datagrams with one call.
  if (sendmsg(socket_->fd(), &message, 0) < 0) SendOneByOne();
}

void Outbox::SendOneByOne() {
  for (size_t at = 0; at < datagrams_.size(); at += datagramSize_) {
    sendto(socket_->fd(), datagrams_.data() + at, std::min(datagramSize_, datagrams_.size() - at),
           0, reinterpret_cast<const sockaddr*>(&to_), sizeof to_);
  }
}

}  // namespace rux
