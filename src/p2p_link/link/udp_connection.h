// A connection over UDP. Many connections can share one socket.
#pragma once

#include <condition_variable>
#include <mutex>

#include "p2p_link/link/arq.h"
#include "p2p_link/link/connection.h"

namespace p2p_link {

class UdpConnection final : public Connection {
 public:
  // The socket must outlive the connection.
  UdpConnection(int socket, uint32_t key, const sockaddr_in& peer, Role role);

  bool HasSendQueueSpace() override;
  bool WaitForSendQueueSpace() override;
  bool Send(std::span<const uint8_t> message) override;
  bool HasSentEverything() override;
  void CloseGracefully(bool hasPeerClosedLink) override;

  bool TryHandleDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from) override;
  void DeliverMessages(const MessageHandler& handler) override;
  base::Clock::time_point RunDueTasks(base::Clock::time_point now) override;

 private:
  void HandleMessage(std::span<const uint8_t> message, const MessageHandler& handler);
  bool StartsNextConversation(std::span<const uint8_t> datagram) const;

  const base::Clock::time_point start_ = base::Clock::now();
  // Whether the peer's connection request has been answered. Used only by the transport's thread.
  bool isConnectionRequestAnswered_ = false;

  std::mutex mutex_;
  std::condition_variable sendQueueChanged_;
  // Guarded by mutex_:
  Arq arq_;
  bool closesWhenSent_ = false;  // close the connection when the peer has received everything
  // Used to limit how much is sent before the peer's address is validated:
  size_t receivedBytes_ = 0;
  size_t sentBytes_ = 0;
};

}  // namespace p2p_link
