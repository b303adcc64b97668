// Sends and receives messages over a TCP connection, for networks that block UDP.
#pragma once

#include <mutex>
#include <optional>

#include "uidl/endpoint.h"

namespace uidl {

// Only one thread at a time may call Read. All other functions are thread-safe.
class TcpStream final : public MessageTransport {
 public:
  // Connects to an address. Returns null if that fails or takes longer than the timeout, or if
  // "stop" becomes true.
  static std::shared_ptr<TcpStream> Connect(const sockaddr_in& address, milliseconds timeout,
                                            const std::atomic<bool>& stop);

  const sockaddr_in& address() const { return address_; }
  // Sends a message without waiting. If the connection's send buffer is full, the message is lost,
  // as can happen with UDP.
  bool Send(const Message& message, const sockaddr_in& to) override;
  bool Send(const Message& message) { return Send(message, address_); }
  void Close();

  // Waits for the next message. Returns nullopt when the connection is closed, or when the rest of
  // a message hasn't arrived for 30 seconds.
  std::optional<Message> Read();
  // Waits for the next message, but not longer than until the deadline. Returns nullopt if no
  // message has begun to arrive by then, or if the connection is closed.
  std::optional<Message> Read(Clock::time_point deadline);
  bool hasEnded() const { return hasEnded_; }

 private:
  TcpStream(base::Socket socket, const sockaddr_in& address)
      : socket_(std::move(socket)), address_(address) {}

  base::Socket socket_;
  const sockaddr_in address_;
  std::atomic<bool> hasEnded_ = false;
  std::mutex sendMutex_;  // locked while a message is sent
};

}  // namespace uidl
