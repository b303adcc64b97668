// A conversation over TCP, in WebSocket frames that nobody masks on this side. After the upgrade
// come the open request and its answer, a frame each, then two frames a message:
//
//    0  u32  CE FA EF FE
//    4  u32  the message's length, little-endian
//
// and the message itself.
#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "base/socket.h"
#include "p2p_link/link/connection.h"

namespace p2p_link {

class TcpConnection final : public Connection {
 public:
  TcpConnection(base::Socket socket, uint32_t key);

  bool Send(std::span<const uint8_t> message) override;
  bool IsAllSent() override { return true; }  // the system sees to it

  int fd() const override { return socket_.fd(); }
  void OnReadable(const Receiver& receiver) override;

 private:
  // Each takes what it can of the received bytes and returns how many; 0: more must come.
  size_t OnBytes(std::span<uint8_t> bytes, const Receiver& receiver);
  size_t OnUpgradeAnswer(std::span<const uint8_t> bytes);
  size_t OnFrame(std::span<uint8_t> bytes, const Receiver& receiver);
  void OnPayload(std::span<const uint8_t> payload, const Receiver& receiver);
  bool SendFrames(std::initializer_list<std::span<const uint8_t>> payloads);

  const base::Socket socket_;
  const uint32_t key_;
  sockaddr_in peer_{};
  std::mutex sending_;  // held while a message leaves

  // Used by the serving thread alone:
  bool isUpgraded_ = false;
  std::optional<uint32_t> announced_;  // length of the message that the next frame has
  std::vector<uint8_t> buffer_;
  size_t received_ = 0;  // bytes in the buffer
};

}  // namespace p2p_link
