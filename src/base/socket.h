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

// Owns a socket's file descriptor. To wake another thread that waits for the socket, call Shutdown.
// Call Close only when no other thread uses the socket any more.
class Socket {
 public:
  Socket() = default;
  explicit Socket(int fd) : fd_(fd) {}
  Socket(Socket&& other) noexcept : fd_(other.Release()) {}
  Socket& operator=(Socket&& other) noexcept;
  ~Socket() { Close(); }

  int fd() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }
  int Release();
  void Shutdown();
  void Close();

 private:
  int fd_ = -1;
};

// Returns the first IPv4 address of a host, which is given by its name or as text such as
// "10.0.0.1". Returns nullopt if there is none. Blocks until the resolver has answered or *stop
// becomes true.
std::optional<sockaddr_in> ResolveIpv4(const std::string& host, uint16_t port,
                                       const std::atomic<bool>* stop = nullptr);

// Returns a host's IP address as text: the IPv4 address, or the IPv6 address if the host has no
// IPv4 address. Blocks like ResolveIpv4.
std::optional<std::string> ResolveToAddressText(const std::string& host,
                                                const std::atomic<bool>* stop);

// Converts text such as "127.0.0.1" to an address. Returns nullopt for any other text. Never
// contacts a name server, so it is safe for text that was received from the network.
std::optional<sockaddr_in> ParseIpv4(const std::string& text, uint16_t port);

// Returns whether both have the same IPv4 address and the same port.
bool IsSameAddress(const sockaddr_in& one, const sockaddr_in& other);

// Returns the IPv4 address as text such as "127.0.0.1", without the port.
std::string AddressText(const sockaddr_in& address);

// Connects to an address over TCP. Returns an empty Socket if that fails, takes longer than the
// timeout, or *stop becomes true. The connection breaks if the peer's machine stops responding for
// about 30 seconds.
Socket ConnectTcp(const sockaddr_in& address, std::chrono::milliseconds timeout,
                  const std::atomic<bool>* stop = nullptr);
// Connects to a host that is given by its name or its IPv4 or IPv6 address. If the host has several
// addresses, tries them one after another, each with the full timeout.
Socket ConnectTcp(const std::string& host, uint16_t port, std::chrono::milliseconds timeout,
                  const std::atomic<bool>* stop = nullptr);

// Prevents the signal SIGPIPE from ending the process when it writes to a closed connection. Does
// nothing if the application has already set its own handling of SIGPIPE.
void IgnoreBrokenPipes();

// Opens /dev/null in place of each standard stream (0, 1 and 2) that the process has closed.
// Otherwise the next socket would get the number of standard error, and the log would be sent to a
// device.
void ReplaceClosedStandardStreams();

// Waits until recv wouldn't block: there is data, or the connection has been closed or has failed.
// Returns false on timeout.
bool WaitUntilReadable(int fd, std::chrono::milliseconds timeout);

// Sends all data. Returns false if the connection fails, or if the peer accepts no data for as long
// as the timeout. Then a part of the data may have been sent, so the connection must be closed.
bool SendAll(int fd, const void* data, size_t length, std::chrono::milliseconds timeout);

// Receives until the buffer is full, without a timeout. Returns false if the connection is closed
// or fails before.
bool ReceiveAll(int fd, std::span<uint8_t> buffer);

}  // namespace base
