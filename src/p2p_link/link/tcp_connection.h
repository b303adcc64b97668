// A connection over TCP. Every message begins with a header:
//
//    0  u32  CE FA EF FE
//    4  u32  size of the message, little-endian
//
// After a WebSocket upgrade, the header and the message are sent in one WebSocket frame each. This
// side doesn't mask its frames. The open request and its answer have no header.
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
  bool HasSendQueueSpace() override;
  bool WaitForSendQueueSpace() override;
  bool Send(std::span<const uint8_t> message) override;
  bool HasSentEverything() override;
  void CloseNow() override;
  void CloseGracefully(bool peerHasLeft) override;

  int fd() const override { return socket_.fd(); }
  bool WantsToWrite() override { return !HasSentEverything(); }
  void OnWritable() override;
  void OnReadable(const MessageHandler& handler) override;

 protected:
  struct SizeLimits {
    size_t receivedMessage;  // largest message that this side accepts
    size_t sentMessage;      // largest message that the peer accepts
  };
  static constexpr size_t kMaxMessageToClient = 1024 * 1024;

  TcpConnection(Role role, base::Socket socket, uint32_t key, const SizeLimits& limits);

  // Reads the bytes that arrive before the connection is open. Returns how many bytes it has used,
  // or 0 if more bytes must arrive first.
  virtual size_t ReadHandshake(std::span<uint8_t> bytes) = 0;

  // From now on, sends and receives everything in WebSocket frames.
  void EnableWebSocketFrames() { usesWebSocketFrames_ = true; }
  bool Write(std::initializer_list<std::span<const uint8_t>> parts);
  // Reads one WebSocket frame or, without WebSocket, a block of this size. Returns how many bytes
  // it has used, or 0 if more bytes must arrive first.
  size_t ReadBlock(std::span<uint8_t> bytes, size_t size, std::span<uint8_t>& block);
  void SendBlock(std::string_view block);

 private:
  // If the connection is closing and all data has been sent, shuts down the sending direction of
  // the socket. The caller must hold mutex_.
  void ShutDownIfAllSent();
  // Returns the size of a complete ping or pong frame, which can arrive between the frames of a
  // message. Returns 0 for other frames.
  size_t PingFrameSize(std::span<uint8_t> bytes) const;
  size_t ReadMessage(std::span<uint8_t> bytes, const MessageHandler& handler);

  const base::Socket socket_;
  const size_t maxReceivedMessage_;

  std::mutex mutex_;
  std::condition_variable sendQueueChanged_;
  // Guarded by mutex_:
  std::string sendQueue_;        // data that the system hasn't accepted yet
  bool closesWhenSent_ = false;  // the connection closes after sendQueue_ has been sent

  // Used only by the thread that runs the transport:
  bool usesWebSocketFrames_ = false;
  std::optional<uint32_t> nextMessageSize_;  // set once the message's header has been read
  std::vector<uint8_t> receiveBuffer_;
  size_t receivedSize_ = 0;  // number of bytes in receiveBuffer_
};

// A TCP connection that this side opens.
class OpeningTcpConnection final : public TcpConnection {
 public:
  OpeningTcpConnection(base::Socket socket, uint32_t key);

 private:
  size_t ReadHandshake(std::span<uint8_t> bytes) override;

  bool isUpgraded_ = false;
};

}  // namespace p2p_link
