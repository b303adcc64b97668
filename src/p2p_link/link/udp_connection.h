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

  bool HasRoom() override;
  bool WaitForRoom() override;
  bool Send(std::span<const uint8_t> message) override;
  bool IsAllSent() override;
  void Leave(bool peerHasLeft) override;

  bool OnDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from) override;
  void Deliver(const Receiver& receiver) override;
  base::Clock::time_point Update(base::Clock::time_point now) override;

 private:
  void OnMessage(std::span<const uint8_t> message, const Receiver& receiver);
  bool BeginsAnew(std::span<const uint8_t> datagram) const;

  const base::Clock::time_point start_ = base::Clock::now();
  // Whether the open request has been answered. Used only by the transport's thread.
  bool isAnswered_ = false;

  std::mutex mutex_;
  std::condition_variable room_;
  // Guarded by mutex_:
  Arq arq_;
  bool isLeaving_ = false;  // closes the connection once the peer has received everything
  // Limit how much is sent while the peer's address isn't validated:
  size_t received_ = 0;
  size_t sent_ = 0;
};

}  // namespace p2p_link
