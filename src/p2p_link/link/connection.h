// A conversation with one peer, which carries whole messages. It is known by a key that the side
// which opens it has chosen, and opened and ended by messages of a fixed text (see the settings).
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

// Gets what comes, and from whom: the messages of connections and bare datagrams, which anybody may
// have sent and which belong to none. They are good during the call only.
using Receiver =
    std::function<void(std::span<const uint8_t> message, const sockaddr_in& from, Connection*)>;

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  enum Role { kOpens, kAccepts };  // the conversation

  // Why connections end.
  static constexpr char kClosed[] = "ArqConnClose";
  static constexpr char kClosedByPeer[] = "ArqConnRemoteClose";
  static constexpr char kSilent[] = "ArqConnTimeOut";

  virtual ~Connection() = default;

  // Any thread may call these.
  Role role() const { return role_; }
  const sockaddr_in& peer() const { return peer_; }
  uint32_t key() const { return key_; }
  bool isOpen() const { return state_ == State::kOpen; }
  bool hasEnded() const { return state_ == State::kEnded; }
  size_t largestMessage() const { return largestMessage_; }  // that the peer takes
  base::Clock::time_point lastArrival() const { return lastArrival_; }
  // Whether there is room for more, which there isn't when the peer takes less than it gets.
  virtual bool HasRoom() = 0;
  // Waits a while for room. False if there is none then.
  virtual bool WaitForRoom() = 0;
  // Never waits. False when the message can't be sent.
  virtual bool Send(std::span<const uint8_t> message) = 0;
  // Whether the peer has got everything, as far as can be known.
  virtual bool IsAllSent() = 0;
  virtual void End() { SetState(State::kEnded); }
  // What the log calls the end that follows.
  void SetReason(const char* event) { reason_ = event; }
  // The link over the connection is over. A peer that has left gets nothing more; another one still
  // gets all that has been sent.
  virtual void Leave(bool peerHasLeft) = 0;

  // The rest is for the thread that serves the transport.

  // A socket of its own that is to be watched; -1: it has none.
  virtual int fd() const { return -1; }
  bool isTcp() const { return fd() >= 0; }
  virtual bool WantsToWrite() { return false; }
  virtual void OnWritable() {}
  virtual void OnReadable(const Receiver&) {}
  // True when the datagram belongs to this connection. Its messages come with the next Deliver.
  virtual bool OnDatagram(std::span<const uint8_t>, const sockaddr_in& /*from*/) { return false; }
  virtual void Deliver(const Receiver&) {}
  // Does what is due and returns when there is more to do.
  virtual base::Clock::time_point Update(base::Clock::time_point) {
    return base::Clock::time_point::max();
  }

 protected:
  enum class State { kOpening, kOpen, kEnded };

  // Devices take short messages, clients long ones.
  static constexpr size_t kMostForDevices = 10'240;

  Connection(Role role, const sockaddr_in& peer, uint32_t key, size_t largestMessage)
      : role_(role), peer_(peer), key_(key), largestMessage_(largestMessage) {}

  void SetState(State state);  // an end is final, whichever thread comes first

  const Role role_;
  const sockaddr_in peer_;
  std::atomic<uint32_t> key_;
  // From a peer that is real.
  std::atomic<base::Clock::time_point> lastArrival_ = base::Clock::now();

 private:
  std::atomic<State> state_ = State::kOpening;
  std::atomic<const char*> reason_ = kClosed;
  const size_t largestMessage_;
};

// What opens the conversation with the key, and the key of such a message.
std::string OpenRequest(uint32_t key);
std::optional<uint32_t> ReadOpenRequest(std::span<const uint8_t> message);

}  // namespace p2p_link
