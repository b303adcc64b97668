#pragma once

#include "p2p_link/link/tcp_connection.h"

namespace p2p_link {

// A TCP connection that a client opens to this device, with or without a WebSocket upgrade. key()
// returns 0 until the client has sent the connection's key.
class AcceptedTcpConnection final : public TcpConnection {
 public:
  using OnOpen = std::function<void(const Connection& connection)>;

  AcceptedTcpConnection(base::Socket socket, OnOpen onOpen);

  base::Clock::time_point RunDueTasks(base::Clock::time_point now) override;

 private:
  size_t ConsumeHandshake(std::span<uint8_t> receivedBytes) override;
  size_t ConsumeGreeting(std::span<uint8_t> receivedBytes);
  void RejectClient(int errorCode);

  const OnOpen onOpen_;
  // If the connection isn't open at this time, it is closed.
  const base::Clock::time_point openDeadline_;
  bool hasReadGreeting_ = false;
};

}  // namespace p2p_link
