// A connection to one peer, over UDP or TCP, which transmits complete messages. The side that opens
// the connection chooses its key, a number that identifies the connection.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/clock.h"

namespace p2p_link {

class Connection;

// Receives a message, which is valid only during the call. The last argument is the connection over
// which the message has arrived. It is null for a datagram outside any connection, which any host
// can send.
using MessageHandler =
    std::function<void(std::span<const uint8_t> message, const sockaddr_in& from, Connection*)>;

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  enum Role { kOpens, kAccepts };  // whether this side opens or accepts the connection

  // These strings are logged as the reason why a connection was closed.
  static constexpr char kClosed[] = "ArqConnClose";
  static constexpr char kClosedByPeer[] = "ArqConnRemoteClose";
  static constexpr char kTimedOut[] = "ArqConnTimeOut";

  virtual ~Connection() = default;

  // The following functions can be called from any thread.
  Role role() const { return role_; }
  const sockaddr_in& peerAddress() const { return peer_; }
  uint32_t connectionKey() const { return key_; }
  bool isOpen() const { return state_ == State::kOpen; }
  bool isClosed() const { return state_ == State::kClosed; }
  size_t maxMessageSize() const { return maxMessageSize_; }  // the peer rejects larger messages
  base::Clock::time_point lastReceiveTime() const { return lastReceiveTime_; }
  // Returns false while the send queue is full, because the peer receives too slowly.
  virtual bool HasSendQueueSpace() = 0;
  // Waits up to five seconds until the send queue has space. Returns false on a timeout.
  virtual bool WaitForSendQueueSpace() = 0;
  // Queues the message and never waits. Returns false if the connection is closed.
  virtual bool Send(std::span<const uint8_t> message) = 0;
  // Returns whether all messages have been sent. Over UDP, the peer must also have acknowledged
  // them.
  virtual bool HasSentEverything() = 0;
  virtual void CloseNow() { SetState(State::kClosed); }
  // Sets the reason that is logged when the connection is closed.
  void SetCloseReason(const char* reason) { closeReason_ = reason; }
  // Closes the connection after its link was closed. If the peer has closed the link, closes the
  // connection immediately. Otherwise, first sends all queued messages.
  virtual void CloseGracefully(bool hasPeerClosedLink) = 0;

  // The following functions can be called only from the thread that runs the transport.

  // Returns the socket of a TCP connection, which the transport must poll. Returns -1 for a UDP
  // connection, because all UDP connections use the transport's own socket.
  virtual int fd() const { return -1; }
  bool isTcp() const { return fd() >= 0; }
  virtual bool HasDataToWrite() { return false; }
  virtual void OnWritable() {}
  virtual void OnReadable(const MessageHandler& handler) {}
  // Handles a received datagram. Returns false if the datagram doesn't belong to this connection.
  // Messages in the datagram are passed on later, by DeliverMessages().
  virtual bool TryHandleDatagram(std::span<const uint8_t> data, const sockaddr_in& from) {
    return false;
  }
  // Passes all complete messages from received datagrams to the handler.
  virtual void DeliverMessages(const MessageHandler& handler) {}
  // Sends everything that is due and checks for timeouts. Returns when to call this function again.
  virtual base::Clock::time_point RunDueTasks(base::Clock::time_point now) {
    return base::Clock::time_point::max();
  }

 protected:
  enum class State { kOpening, kOpen, kClosed };

  // The longest message that devices accept. Clients accept longer ones.
  static constexpr size_t kMaxMessageToDevice = 10'240;

  Connection(Role role, const sockaddr_in& peer, uint32_t key, size_t maxMessageSize)
      : role_(role), peer_(peer), key_(key), maxMessageSize_(maxMessageSize) {}

  void SetState(State state);  // does nothing if the connection is already closed

  const Role role_;
  const sockaddr_in peer_;
  std::atomic<uint32_t> key_;
  // The time when data was last received. Over UDP, data is counted only after the peer's address
  // has been validated.
  std::atomic<base::Clock::time_point> lastReceiveTime_ = base::Clock::now();

 private:
  std::atomic<State> state_ = State::kOpening;
  std::atomic<const char*> closeReason_ = kClosed;
  const size_t maxMessageSize_;
};

// Returns a connection request: the message that a peer sends to open a connection with this key.
std::string MakeConnectionRequest(uint32_t key);
// Returns the key in a connection request, or nullopt if the message isn't a connection request.
std::optional<uint32_t> ReadConnectionRequestKey(std::span<const uint8_t> message);

}  // namespace p2p_link
