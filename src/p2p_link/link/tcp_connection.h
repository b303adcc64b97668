// A conversation over TCP. Every message has a head:
//
//    0  u32  CE FA EF FE
//    4  u32  the message's length, little-endian
//
// After a WebSocket upgrade, head and message travel in a frame each, which nobody masks on this
// side. The open request and its answer have no head.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <vector>

#include "base/socket.h"
#include "p2p_link/link/connection.h"

namespace p2p_link {

class TcpConnection : public Connection {
 public:
  bool HasRoom() override;
  bool WaitForRoom() override;
  bool Send(std::span<const uint8_t> message) override;
  bool IsAllSent() override;
  void End() override;
  void Leave(bool peerHasLeft) override;

  int fd() const override { return socket_.fd(); }
  bool WantsToWrite() override { return !IsAllSent(); }
  void OnWritable() override;
  void OnReadable(const Receiver& receiver) override;

 protected:
  struct Limits {
    size_t arrival;  // what this side takes, and
    size_t message;  // the peer
  };
  static constexpr size_t kMostForClients = 1024 * 1024;

  TcpConnection(Role role, base::Socket socket, uint32_t key, const Limits& limits);

  // Takes what it can of the bytes that come before the connection is open, and returns how many;
  // 0: more must come.
  virtual size_t OnOpening(std::span<uint8_t> bytes) = 0;

  // What follows goes in frames.
  void UseFrames() { hasFrames_ = true; }
  bool Write(std::initializer_list<std::span<const uint8_t>> parts);
  // A whole frame, or so many bytes where there are no frames; 0: more must come.
  size_t ReadUnit(std::span<uint8_t> bytes, size_t size, std::span<uint8_t>& unit);
  void SendUnit(std::string_view unit);

 private:
  void EndSending();  // when all is sent; with the lock
  // The length of a whole ping or pong, which may come between the parts of a message; else 0.
  size_t MeasurePing(std::span<uint8_t> bytes) const;
  size_t OnMessage(std::span<uint8_t> bytes, const Receiver& receiver);

  const base::Socket socket_;
  const size_t largestArrival_;

  std::mutex mutex_;
  std::condition_variable room_;
  // Guarded by mutex_:
  std::string waiting_;  // what the system doesn't take yet
  bool isLast_ = false;  // of what this side sends

  // Used by the serving thread alone:
  bool hasFrames_ = false;
  std::optional<uint32_t> announced_;  // length of the message that comes next
  std::vector<uint8_t> buffer_;
  size_t received_ = 0;  // bytes in the buffer
};

// This side has connected, and opens the conversation.
class OpeningTcpConnection final : public TcpConnection {
 public:
  OpeningTcpConnection(base::Socket socket, uint32_t key);

 private:
  size_t OnOpening(std::span<uint8_t> bytes) override;

  bool isUpgraded_ = false;
};

}  // namespace p2p_link
