// Keeps a link alive: sends pings, answers the peer's pings and detects when the peer is lost.
#pragma once

#include <functional>
#include <string>

#include "base/clock.h"
#include "p2p_link/link/message.h"

namespace p2p_link {

// Only one thread may use an object of this class.
class KeepAlive {
 public:
  using Time = base::Clock::time_point;
  using Send = std::function<bool(const Packet&)>;  // returns false if the packet can't be sent

  // The uid is the device's. The ticket is a number that both peers exchange in pings and answers.
  // Each answer increases it.
  KeepAlive(std::string uid, uint32_t ticket, Time now, Send send);

  uint32_t ticket() const { return ticket_; }
  bool isPeerLost() const;
  void LogPeerLoss() const;

  void OnPacket(const Packet& packet);
  // Must be called while receiving is paused, so that the peer doesn't count as lost.
  void ResetUnansweredPings() { unansweredPings_ = 0; }
  // Sends pings and answers that are due. Returns when the next one will be due.
  Time SendDueMessages(Time now);

 private:
  const std::string uid_;
  const Send send_;
  uint32_t ticket_;
  Time nextPing_;
  bool isPongDue_ = false;
  Time nextPong_{};
  int unansweredPings_ = 0;      // pings sent since the last packet from the peer
  bool isLastPingSent_ = false;  // whether the last ping could be sent
};

}  // namespace p2p_link
