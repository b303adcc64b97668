#pragma once

#include "p2p_link/link/tcp_connection.h"

namespace p2p_link {

// A client has connected and opens the conversation, after a WebSocket upgrade or without one. The
// connection has no key before it is open.
class AcceptedTcpConnection final : public TcpConnection {
 public:
  using OnOpen = std::function<void(const Connection&)>;

  AcceptedTcpConnection(base::Socket socket, OnOpen onOpen);

  base::Clock::time_point Update(base::Clock::time_point now) override;

 private:
  size_t OnOpening(std::span<uint8_t> bytes) override;
  size_t OnGreeting(std::span<uint8_t> bytes);
  void Refuse(int code);

  const OnOpen onOpen_;
  const base::Clock::time_point limit_;  // for the opening
  bool isGreeted_ = false;
};

}  // namespace p2p_link
