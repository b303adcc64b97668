// A connection over TCP. Every message begins with a header:
//
//    0  u32  CE FA EF FE
//    4  u32  size of the message, little-endian
//
// After a WebSocket upgrade, the header and the message are sent in two separate WebSocket frames.
// This side doesn't mask its frames. The request that opens the connection and the answer to it
// have no header.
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
  void CloseGracefully(bool hasPeerClosedLink) override;

  int fd() const override { return socket_.fd(); }
  bool HasDataToWrite() override { return !HasSentEverything(); }
  void OnWritable() override;
  void OnReadable(const MessageHandler& handler) override;

 protected:
  struct SizeLimits {
    size_t maxReceivedSize;  // size of the largest message that this side accepts
    size_t maxSentSize;      // size of the largest message that this side may send
  };
  static constexpr size_t kMaxMessageToClient = 1024 * 1024;

  TcpConnection(Role role, base::Socket socket, uint32_t key, const SizeLimits& limits);

  // Handles the bytes that arrive before the connection is open. Returns how many bytes were used,
  // or 0 if more bytes must arrive first.
  virtual size_t ConsumeHandshake(std::span<uint8_t> receivedBytes) = 0;

  // From now on, sends and receives everything in WebSocket frames.
  void EnableWebSocketFrames() { usesWebSocketFrames_ = true; }
  bool Write(std::initializer_list<std::span<const uint8_t>> parts);
  // Sets "block" to the content of the next WebSocket frame or, without WebSocket, to the next
  // "size" bytes. Returns how many bytes were used, or 0 if more bytes must arrive first.
  size_t ConsumeBlock(std::span<uint8_t> bytes, size_t size, std::span<uint8_t>& block);
  // Sends data without a message header. If WebSocket is used, the data is still sent in a
  // WebSocket frame.
  void SendWithoutHeader(std::string_view data);

 private:
  // If the connection is closing and all data has been sent, shuts down the sending direction of
  // the socket. mutex_ must be locked.
  void ShutDownIfAllSent();
  // If the bytes begin with a complete ping or pong frame, returns the frame's size. Otherwise,
  // returns 0. These frames can arrive between the header and the content of a message.
  size_t GetPingFrameSize(std::span<uint8_t> bytes) const;
  size_t ConsumeMessage(std::span<uint8_t> bytes, const MessageHandler& handler);

  const base::Socket socket_;
  const size_t maxReceivedMessage_;

  std::mutex mutex_;
  std::condition_variable sendQueueChanged_;
  // Guarded by mutex_:
  std::string sendQueue_;        // data that the system hasn't accepted yet
  bool closesWhenSent_ = false;  // close the connection when sendQueue_ has been sent

  // Used only by the thread that runs the transport:
  bool usesWebSocketFrames_ = false;
  // The size of the next message, or nullopt if its header hasn't been received yet.
  std::optional<uint32_t> nextMessageSize_;
  std::vector<uint8_t> receiveBuffer_;
  size_t receivedSize_ = 0;  // number of received bytes; receiveBuffer_ can be larger
};

// A TCP connection that this side opens. Always uses WebSocket frames.
class OpeningTcpConnection final : public TcpConnection {
 public:
  OpeningTcpConnection(base::Socket socket, uint32_t key);

 private:
  size_t ConsumeHandshake(std::span<uint8_t> receivedBytes) override;

  bool isUpgraded_ = false;
};

}  // namespace p2p_link
