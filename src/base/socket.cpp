#include "base/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/clock.h"

namespace base {
namespace {

int MillisecondsUntil(Clock::time_point deadline) {
  const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now()).count();
  return static_cast<int>(std::clamp<long long>(left, 0, 1 << 30));
}

// Small messages leave at once. A peer that has vanished without a word ends the connection.
void SetUpLink(int fd) {
  const auto set = [fd](int level, int option, int value) {
    setsockopt(fd, level, option, &value, sizeof value);
  };
  set(IPPROTO_TCP, TCP_NODELAY, 1);
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, 10);          // seconds
  set(IPPROTO_TCP, TCP_KEEPINTVL, 5);          // seconds
  set(IPPROTO_TCP, TCP_USER_TIMEOUT, 30'000);  // milliseconds
}

// True once the descriptor is ready for the events (or has failed), false at the deadline.
bool WaitFor(int fd, short events, Clock::time_point deadline) {
  for (;;) {
    pollfd entry{fd, events, 0};
    const int ready = poll(&entry, 1, MillisecondsUntil(deadline));
    if (ready > 0) return true;
    if (ready == 0 || errno != EINTR) return false;
  }
}

Socket Connect(const sockaddr* address, socklen_t size, milliseconds limit,
               const std::atomic<bool>* stop) {
  Socket tcp(socket(address->sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!tcp) return {};
  SetUpLink(tcp.fd());
  if (connect(tcp.fd(), address, size) != 0) {
    if (errno != EINPROGRESS) return {};
    // Short waits, so that a stop is noticed soon.
    constexpr milliseconds kLook{50};
    const auto deadline = Clock::now() + limit;
    while (!WaitFor(tcp.fd(), POLLOUT, std::min(deadline, Clock::now() + kLook))) {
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

}  // namespace

Socket& Socket::operator=(Socket&& other) noexcept {
  if (this != &other) {
    Close();
    fd_ = other.Release();
  }
  return *this;
}

int Socket::Release() {
  return std::exchange(fd_, -1);
}

void Socket::Shutdown() {
  if (fd_ >= 0) shutdown(fd_, SHUT_RDWR);
}

void Socket::Close() {
  if (fd_ >= 0) close(Release());
}

std::optional<sockaddr_in> ResolveIpv4(const std::string& host, uint16_t port) {
  addrinfo hints{};
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0 || !found) return std::nullopt;
  sockaddr_in address = *reinterpret_cast<const sockaddr_in*>(found->ai_addr);
  freeaddrinfo(found);
  address.sin_port = htons(port);
  return address;
}

std::optional<sockaddr_in> ParseIpv4(const std::string& text, uint16_t port) {
  sockaddr_in address{};
  if (inet_pton(AF_INET, text.c_str(), &address.sin_addr) != 1) return std::nullopt;
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  return address;
}

std::string AddressText(const sockaddr_in& address) {
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &address.sin_addr, text, sizeof text);
  return text;
}

Socket ConnectTcp(const sockaddr_in& address, milliseconds limit, const std::atomic<bool>* stop) {
  return Connect(reinterpret_cast<const sockaddr*>(&address), sizeof address, limit, stop);
}

Socket ConnectTcp(const std::string& host, uint16_t port, milliseconds limit,
                  const std::atomic<bool>* stop) {
  addrinfo hints{};
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found) != 0) return {};
  Socket tcp;
  for (const addrinfo* one = found; one && !tcp && !(stop && *stop); one = one->ai_next) {
    tcp = Connect(one->ai_addr, one->ai_addrlen, limit, stop);
  }
  freeaddrinfo(found);
  return tcp;
}

bool WaitReadable(int fd, milliseconds limit) {
  return WaitFor(fd, POLLIN, Clock::now() + limit);
}

bool SendAll(int fd, const void* data, size_t length, milliseconds limit) {
  const auto deadline = Clock::now() + limit;
  const char* at = static_cast<const char*>(data);
  while (length > 0) {
    const ssize_t sent = send(fd, at, length, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent > 0) {
      at += sent;
      length -= sent;
    } else if (errno == EAGAIN) {
      if (!WaitFor(fd, POLLOUT, deadline)) return false;
    } else if (errno != EINTR) {
      return false;
    }
  }
  return true;
}

bool ReceiveAll(int fd, std::span<uint8_t> room) {
  while (!room.empty()) {
    const ssize_t count = recv(fd, room.data(), room.size(), MSG_WAITALL);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    room = room.subspan(count);
  }
  return true;
}

}  // namespace base
