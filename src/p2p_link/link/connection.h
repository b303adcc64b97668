// A conversation with one peer, which carries whole messages. It is known by a key that the side
// which opens it has chosen, and opened and ended by messages of a fixed text (see the settings).
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <functional>
#include <span>

#include "base/clock.h"

namespace p2p_link {

// Gets what comes, and from whom: the messages of connections and bare datagrams, which anybody may
// have sent. They are good during the call only.
using Receiver =
    std::function<void(std::span<const uint8_t> message, const sockaddr_in& from, bool isBare)>;

class Connection {
 public:
  virtual ~Connection() = default;

  // Any thread may call these.
  bool isOpen() const { return state_ == State::kOpen; }
  bool hasEnded() const { return state_ == State::kEnded; }
  // Waits a while when the peer takes less than it gets. False if that doesn't help.
  virtual bool WaitForRoom() { return true; }
  // False when the message can't be sent.
  virtual bool Send(std::span<const uint8_t> message) = 0;
  // Whether the peer has got everything, as far as can be known.
  virtual bool IsAllSent() = 0;

  // The rest is for the thread that serves the transport.

  // A socket of its own that is to be watched; -1: it has none.
  virtual int fd() const { return -1; }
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
  std::atomic<State> state_ = State::kOpening;
};

// What opens the conversation with the key.
std::string OpenRequest(uint32_t key);

}  // namespace p2p_link
