// A connection to one peer, over UDP or TCP, which transmits complete messages. The side that opens
// the connection chooses its key. The messages that open and close a connection are fixed texts
// from the settings.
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

// Receives the messages of connections and also datagrams outside any connection, for which the
// last argument is null. Any host can send such datagrams. The message is valid only during the
// call.
using MessageHandler =
    std::function<void(std::span<const uint8_t> message, const sockaddr_in& from, Connection*)>;

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  enum Role { kOpens, kAccepts };  // whether this side opens or accepts the connection

  // The reasons for closing a connection, as they are logged.
  static constexpr char kClosed[] = "ArqConnClose";
  static constexpr char kClosedByPeer[] = "ArqConnRemoteClose";
  static constexpr char kTimedOut[] = "ArqConnTimeOut";

  virtual ~Connection() = default;

  // Any thread may call the following functions.
  Role role() const { return role_; }
  const sockaddr_in& peer() const { return peer_; }
  uint32_t key() const { return key_; }
  bool isOpen() const { return state_ == State::kOpen; }
  bool isClosed() const { return state_ == State::kClosed; }
  size_t maxMessageSize() const { return maxMessageSize_; }  // the peer accepts no longer messages
  base::Clock::time_point lastReceiveTime() const { return lastReceiveTime_; }
  // Returns false while too much data waits to be sent, because the peer receives too slowly.
  virtual bool HasSendQueueSpace() = 0;
  // Waits a few seconds until the send queue has space. Returns false on a timeout.
  virtual bool WaitForSendQueueSpace() = 0;
  // Queues the message and never waits. Returns false if the connection is closed.
  virtual bool Send(std::span<const uint8_t> message) = 0;
  // Returns whether the peer has received everything, as far as this side can know.
  virtual bool HasSentEverything() = 0;
  virtual void CloseNow() { SetState(State::kClosed); }
  // Sets the reason that is logged when the connection is closed.
  void SetCloseReason(const char* reason) { closeReason_ = reason; }
  // Closes the connection because its link is closed. Unless the peer has closed the link, the
  // connection stays open until the peer has received everything that was sent.
  virtual void CloseGracefully(bool hasPeerClosed) = 0;

  // Only the thread that runs the transport may call the following functions.

  // Returns the connection's own socket, which the transport must poll, or -1 if there is none.
  virtual int fd() const { return -1; }
  bool isTcp() const { return fd() >= 0; }
  virtual bool WantsToWrite() { return false; }
  virtual void OnWritable() {}
  virtual void OnReadable(const MessageHandler&) {}
  // Returns false if the datagram doesn't belong to this connection. Otherwise, DeliverMessages()
  // later passes on the messages that the datagram contained.
  virtual bool TryHandleDatagram(std::span<const uint8_t>, const sockaddr_in& /*from*/) {
    return false;
  }
  virtual void DeliverMessages(const MessageHandler&) {}
  // Sends everything that is due and checks for timeouts. Returns when to call this function again.
  virtual base::Clock::time_point RunDueTasks(base::Clock::time_point) {
    return base::Clock::time_point::max();
  }

 protected:
  enum class State { kOpening, kOpen, kClosed };

  // The longest message that devices accept. Clients accept longer ones.
  static constexpr size_t kMaxMessageToDevice = 10'240;

  Connection(Role role, const sockaddr_in& peer, uint32_t key, size_t maxMessageSize)
      : role_(role), peer_(peer), key_(key), maxMessageSize_(maxMessageSize) {}

  void SetState(State state);  // a closed connection can't be opened again

  const Role role_;
  const sockaddr_in peer_;
  std::atomic<uint32_t> key_;
  // The time when data last arrived. Over UDP, data counts only after the peer's address has been
  // validated.
  std::atomic<base::Clock::time_point> lastReceiveTime_ = base::Clock::now();

 private:
  std::atomic<State> state_ = State::kOpening;
  std::atomic<const char*> closeReason_ = kClosed;
  const size_t maxMessageSize_;
};

// Returns the message that opens a connection with this key.
std::string MakeOpenRequest(uint32_t key);
// Returns the key in an open request, or nullopt if the message isn't an open request.
std::optional<uint32_t> ReadOpenRequestKey(std::span<const uint8_t> message);

}  // namespace p2p_link
