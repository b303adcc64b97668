// A conversation by datagrams, on a socket that it shares with others.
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
  bool isAnswered_ = false;  // the open request; used by the serving thread alone

  std::mutex mutex_;
  std::condition_variable room_;
  // Guarded by mutex_:
  Arq arq_;
  bool isLeaving_ = false;  // once the peer has got everything
  // Bytes, while the peer may not be real:
  size_t received_ = 0;
  size_t sent_ = 0;
};

}  // namespace p2p_link
