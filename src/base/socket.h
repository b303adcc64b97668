// Sockets and IP addresses. Code that waits for a socket uses poll instead of select, because a
// browser can have more open descriptors than select supports.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace base {

// Owns a socket's file descriptor. If another thread is waiting for the socket, call Shutdown to
// wake it. Call Close only when no other thread uses the socket any more.
class Socket {
 public:
  Socket() = default;
  explicit Socket(int fd) : fd_(fd) {}
  Socket(Socket&& other) noexcept : fd_(other.ReleaseFd()) {}
  Socket& operator=(Socket&& other) noexcept;
  ~Socket() { Close(); }

  int fd() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }
  int ReleaseFd();
  void Shutdown();
  void Close();

 private:
  int fd_ = -1;
};

// Returns the first IPv4 address of a host, or nullopt if it has none. The host is a name, or an
// address such as "10.0.0.1". Blocks until the resolver has answered or *stop becomes true.
std::optional<sockaddr_in> ResolveIpv4(const std::string& host, uint16_t port,
                                       const std::atomic<bool>* stop = nullptr);

// Returns a host's IPv4 address as text, or its IPv6 address if it has no IPv4 address. Blocks
// until the resolver has answered or *stop becomes true.
std::optional<std::string> ResolveToAddressText(const std::string& host,
                                                const std::atomic<bool>* stop);

// Converts text such as "127.0.0.1" to an address. Returns nullopt for any other text. Never
// contacts a name server, so it is safe for text that was received from the network.
std::optional<sockaddr_in> ParseIpv4(const std::string& text, uint16_t port);

// Returns whether both the IP address and the port are the same.
bool IsSameAddress(const sockaddr_in& one, const sockaddr_in& other);

// Returns the IPv4 address as text such as "127.0.0.1", without the port.
std::string FormatIpAddress(const sockaddr_in& address);

// Connects to an address over TCP. Returns an empty Socket if the connection fails or times out, or
// if *stop becomes true. An established connection fails if the peer's machine doesn't respond for
// about 30 seconds.
Socket ConnectTcp(const sockaddr_in& address, std::chrono::milliseconds timeout,
                  const std::atomic<bool>* stop = nullptr);
// Connects to a host over TCP. The host is a name, or an IPv4 or IPv6 address. If a name has
// several addresses, tries one after another, and the timeout applies to each of them.
Socket ConnectTcp(const std::string& host, uint16_t port, std::chrono::milliseconds timeout,
                  const std::atomic<bool>* stop = nullptr);

// Prevents the signal SIGPIPE from ending the process when it writes to a closed connection. Does
// nothing if the application already handles or ignores SIGPIPE.
void IgnoreBrokenPipes();

// Opens /dev/null in place of each standard stream (0, 1 and 2) that the process has closed.
// Otherwise, a new socket could get the number of standard error, and the log would be sent to the
// socket's peer.
void ReplaceClosedStandardStreams();

// Waits until the socket has received data, or until its connection is closed or fails. Returns
// false on timeout.
bool WaitUntilReadable(int fd, std::chrono::milliseconds timeout);

// Sends all data. Returns false if the connection fails, or if the peer accepts no data during the
// timeout. The caller must then close the connection, because the peer may have received only a
// part of the data.
bool SendAll(int fd, const void* data, size_t length, std::chrono::milliseconds timeout);

// Waits until enough data has arrived to fill the buffer. Returns false if the connection is closed
// or fails before the buffer is full. Has no timeout.
bool ReceiveAll(int fd, std::span<uint8_t> buffer);

}  // namespace base
