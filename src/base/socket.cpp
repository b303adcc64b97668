#include "base/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <linux/sockios.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <future>
#include <memory>
#include <utility>

#include "base/clock.h"
#include "base/thread.h"

namespace base {
namespace {

int MillisecondsUntil(Clock::time_point deadline) {
  const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now()).count();
  return static_cast<int>(std::clamp<long long>(left, 0, 1 << 30));
}

// Sets the options of a TCP socket: small messages are sent immediately, and the connection fails
// if the peer stops responding.
void SetTcpOptions(int fd) {
  const auto set = [fd](int level, int option, int value) {
    setsockopt(fd, level, option, &value, sizeof value);
  };
  set(IPPROTO_TCP, TCP_NODELAY, 1);
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, 10);          // seconds
  set(IPPROTO_TCP, TCP_KEEPINTVL, 5);          // seconds
  set(IPPROTO_TCP, TCP_USER_TIMEOUT, 30'000);  // milliseconds
}

// Waits until poll() reports an error or one of the events, such as POLLIN. Returns false at the
// deadline.
bool WaitForEvents(int fd, short events, Clock::time_point deadline) {
  for (;;) {
    pollfd entry{fd, events, 0};
    const int ready = poll(&entry, 1, MillisecondsUntil(deadline));
    if (ready > 0) return true;
    if (ready == 0 || errno != EINTR) return false;
  }
}

Socket Connect(const sockaddr* address, socklen_t size, milliseconds timeout,
               const std::atomic<bool>* stop) {
  Socket tcp(socket(address->sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!tcp) return {};
  SetTcpOptions(tcp.fd());
  if (connect(tcp.fd(), address, size) != 0) {
    if (errno != EINPROGRESS) return {};
    // Wait for short intervals only, to check *stop after each of them.
    constexpr milliseconds kPollInterval{50};
    const auto deadline = Clock::now() + timeout;
    while (!WaitForEvents(tcp.fd(), POLLOUT, std::min(deadline, Clock::now() + kPollInterval))) {
      if ((stop && *stop) || Clock::now() >= deadline) return {};
    }
    int error = 0;
    socklen_t errorSize = sizeof error;
    getsockopt(tcp.fd(), SOL_SOCKET, SO_ERROR, &error, &errorSize);
    if (error != 0) return {};
  }
  fcntl(tcp.fd(), F_SETFL, fcntl(tcp.fd(), F_GETFL) & ~O_NONBLOCK);
  return tcp;
}

using Addresses = std::shared_ptr<const addrinfo>;

Addresses QueryResolver(const std::string& host, const addrinfo& hints) {
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return nullptr;
  return {found, freeaddrinfo};
}

// Returns whether the host is given as an IP address. No name server is needed in this case.
bool IsNumeric(const std::string& host) {
  in6_addr unused;
  return inet_pton(AF_INET, host.c_str(), &unused) == 1 ||
         inet_pton(AF_INET6, host.c_str(), &unused) == 1;
}

// Resolves a host name. Returns null if the host has no address, or if *stop becomes true. If there
// is a stop flag, the system's resolver runs on a separate thread, because it can't be interrupted.
Addresses Resolve(const std::string& host, int family, const std::atomic<bool>* stop) {
  addrinfo hints{};
  hints.ai_family = family;
  hints.ai_socktype = SOCK_STREAM;
  if (!stop || IsNumeric(host)) return QueryResolver(host, hints);
  const auto answer = std::make_shared<std::promise<Addresses>>();
  auto addresses = answer->get_future();
  if (!StartDetachedThread("resolver", [=] { answer->set_value(QueryResolver(host, hints)); })) {
    return nullptr;
  }
  constexpr milliseconds kPollInterval{20};
  while (addresses.wait_for(kPollInterval) != std::future_status::ready) {
    if (*stop) return nullptr;
  }
  return addresses.get();
}

// Waits until the send buffer of the socket has free space. Returns false if the peer acknowledges
// no data during the timeout. The timeout starts again with each acknowledgement, because a slow
// peer can take a long time to free enough space.
bool WaitUntilWritable(int fd, milliseconds timeout) {
  constexpr milliseconds kPollInterval{100};
  const auto countUnacknowledged = [fd] {
    int bytes = 0;
    ioctl(fd, SIOCOUTQ, &bytes);
    return bytes;
  };
  int unacknowledged = countUnacknowledged();
  auto deadline = Clock::now() + timeout;
  while (!WaitForEvents(fd, POLLOUT, std::min(deadline, Clock::now() + kPollInterval))) {
    if (const int now = countUnacknowledged(); now < unacknowledged) {
      unacknowledged = now;
      deadline = Clock::now() + timeout;
    } else if (Clock::now() >= deadline) {
      return false;
    }
  }
  return true;
}

}  // namespace

Socket& Socket::operator=(Socket&& other) noexcept {
  if (this != &other) {
    Close();
    fd_ = other.ReleaseFd();
  }
  return *this;
}

int Socket::ReleaseFd() {
  return std::exchange(fd_, -1);
}

void Socket::Shutdown() {
  if (fd_ >= 0) shutdown(fd_, SHUT_RDWR);
}

void Socket::Close() {
  if (fd_ >= 0) close(ReleaseFd());
}

std::optional<sockaddr_in> ResolveIpv4(const std::string& host, uint16_t port,
                                       const std::atomic<bool>* stop) {
  const Addresses found = Resolve(host, AF_INET, stop);
  if (!found) return std::nullopt;
  sockaddr_in address = *reinterpret_cast<const sockaddr_in*>(found->ai_addr);
  address.sin_port = htons(port);
  return address;
}

std::optional<std::string> ResolveToAddressText(const std::string& host,
                                                const std::atomic<bool>* stop) {
  Addresses found = Resolve(host, AF_INET, stop);
  if (!found) found = Resolve(host, AF_INET6, stop);
  char text[INET6_ADDRSTRLEN];
  if (!found || getnameinfo(found->ai_addr, found->ai_addrlen, text, sizeof text, nullptr, 0,
                            NI_NUMERICHOST) != 0)
    return std::nullopt;
  return text;
}

std::optional<sockaddr_in> ParseIpv4(const std::string& text, uint16_t port) {
  sockaddr_in address{};
  if (inet_pton(AF_INET, text.c_str(), &address.sin_addr) != 1) return std::nullopt;
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  return address;
}

bool IsSameAddress(const sockaddr_in& one, const sockaddr_in& other) {
  return one.sin_addr.s_addr == other.sin_addr.s_addr && one.sin_port == other.sin_port;
}

std::string FormatIpAddress(const sockaddr_in& address) {
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &address.sin_addr, text, sizeof text);
  return text;
}

Socket ConnectTcp(const sockaddr_in& address, milliseconds timeout, const std::atomic<bool>* stop) {
  return Connect(reinterpret_cast<const sockaddr*>(&address), sizeof address, timeout, stop);
}

Socket ConnectTcp(const std::string& host, uint16_t port, milliseconds timeout,
                  const std::atomic<bool>* stop) {
  const Addresses found = Resolve(host, AF_UNSPEC, stop);
  Socket tcp;
  for (const addrinfo* entry = found.get(); entry && !tcp && !(stop && *stop);
       entry = entry->ai_next) {
    sockaddr_storage address{};
    std::memcpy(&address, entry->ai_addr, entry->ai_addrlen);
    // This also works for IPv6, because sockaddr_in6 has the port at the same offset.
    reinterpret_cast<sockaddr_in*>(&address)->sin_port = htons(port);
    tcp = Connect(reinterpret_cast<sockaddr*>(&address), entry->ai_addrlen, timeout, stop);
  }
  return tcp;
}

void IgnoreBrokenPipes() {
  struct sigaction action {};
  sigaction(SIGPIPE, nullptr, &action);
  if (action.sa_handler != SIG_DFL) return;
  // Use an empty handler instead of SIG_IGN, because programs that this process starts would
  // inherit SIG_IGN.
  action.sa_handler = [](int) {};
  sigaction(SIGPIPE, &action, nullptr);
}

void ReplaceClosedStandardStreams() {
  // open() returns the lowest free descriptor, so the first calls replace the closed standard
  // streams.
  int fd = open("/dev/null", O_RDWR);
  while (fd >= 0 && fd <= STDERR_FILENO) fd = open("/dev/null", O_RDWR);
  if (fd >= 0) close(fd);
}

bool WaitUntilReadable(int fd, milliseconds timeout) {
  return WaitForEvents(fd, POLLIN, Clock::now() + timeout);
}

bool SendAll(int fd, const void* data, size_t length, milliseconds timeout) {
  const char* unsent = static_cast<const char*>(data);
  while (length > 0) {
    const ssize_t sent = send(fd, unsent, length, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent > 0) {
      unsent += sent;
      length -= sent;
    } else if (errno == EAGAIN) {
      if (!WaitUntilWritable(fd, timeout)) return false;
    } else if (errno != EINTR) {
      return false;
    }
  }
  return true;
}

bool ReceiveAll(int fd, std::span<uint8_t> buffer) {
  while (!buffer.empty()) {
    const ssize_t count = recv(fd, buffer.data(), buffer.size(), MSG_WAITALL);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    buffer = buffer.subspan(count);
  }
  return true;
}

}  // namespace base
