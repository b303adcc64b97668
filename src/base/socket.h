// Sockets and addresses. Waiting is done with poll, since a browser's process may hold more
// descriptors than select can take.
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

// Owns a descriptor. To end another thread's wait on it, Shutdown it; Close only after that thread
// is joined.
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

// The first IPv4 address of a host name or dotted text. Blocks for as long as the resolver does, but
// nobody waits for it any more once *stop has become true.
std::optional<sockaddr_in> ResolveIpv4(const std::string& host, uint16_t port,
                                       const std::atomic<bool>* stop = nullptr);

// A host's address as text. An IPv6 one counts only where there is no other. Waits as ResolveIpv4 does.
std::optional<std::string> ResolveAny(const std::string& host, const std::atomic<bool>* stop);

// The address that a dotted text such as "127.0.0.1" holds. Asks no name server, so it is the one for
// texts that come from the network.
std::optional<sockaddr_in> ParseIpv4(const std::string& text, uint16_t port);

// Returns whether both have the same IPv4 address and the same port.
bool IsSame(const sockaddr_in& one, const sockaddr_in& other);

// "127.0.0.1" of an IPv4 address.
std::string AddressText(const sockaddr_in& address);

// Connects within the limit; null when that fails or *stop becomes true meanwhile. The connection
// breaks when the peer's machine hasn't answered for half a minute.
Socket ConnectTcp(const sockaddr_in& address, std::chrono::milliseconds limit,
                  const std::atomic<bool>* stop = nullptr);
// To a host by its name or its IPv4 or IPv6 address. Each address that it has gets the limit.
Socket ConnectTcp(const std::string& host, uint16_t port, std::chrono::milliseconds limit,
                  const std::atomic<bool>* stop = nullptr);

// From here on the process goes on when it writes to somebody who has gone. What it does then by its
// own choice stays.
void IgnoreBrokenPipes();

// The log goes to standard error. A process that has closed that gets an empty one, or the next
// connection would take its place.
void KeepStandardStreams();

// Waits until there is something to read, or an end or error to be read. False on time-out.
bool WaitReadable(int fd, std::chrono::milliseconds limit);

// Sends everything, or fails once the peer takes nothing for as long as the limit. A stream that got
// a part only can't be used any more.
bool SendAll(int fd, const void* data, size_t length, std::chrono::milliseconds limit);

// Fills the room, however long that takes. False when the connection ends before.
bool ReceiveAll(int fd, std::span<uint8_t> room);

}  // namespace base
