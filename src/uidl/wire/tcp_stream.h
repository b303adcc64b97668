// Messages over a connection, for networks that let no datagrams out.
#pragma once

#include <mutex>
#include <optional>

#include "uidl/kit.h"

namespace uidl {

// One thread reads; any thread may send or end it.
class TcpStream final : public Carrier {
 public:
  // Within the limit; null when that fails or *stop becomes true meanwhile.
  static std::shared_ptr<TcpStream> Connect(const sockaddr_in& address, milliseconds limit,
                                            const std::atomic<bool>& stop);

  const sockaddr_in& address() const { return address_; }
  // Never waits: what doesn't fit into the connection is lost, as datagrams are.
  bool Send(const Message& message, const sockaddr_in& to) override;
  bool Send(const Message& message) { return Send(message, address_); }
  void End();

  // Nothing once the connection has ended, which one does that stops within a message.
  std::optional<Message> Read();
  // The next message, if there is one by then.
  std::optional<Message> Read(Clock::time_point deadline);
  bool hasEnded() const { return hasEnded_; }

 private:
  TcpStream(base::Socket socket, const sockaddr_in& address)
      : socket_(std::move(socket)), address_(address) {}

  base::Socket socket_;
  const sockaddr_in address_;
  std::atomic<bool> hasEnded_ = false;
  std::mutex mutex_;  // held while a message is sent
};

}  // namespace uidl
