// Keeps a link alive: sends pings, answers the peer's pings and detects when the peer is lost.
#pragma once

#include <functional>
#include <string>

#include "base/clock.h"
#include "p2p_link/link/message.h"

namespace p2p_link {

// The functions must not be called by several threads at the same time.
class KeepAlive {
 public:
  using Time = base::Clock::time_point;
  // Returns false if the packet can't be sent.
  using Send = std::function<bool(const Packet& packet)>;

  // "uid" is the device's id. The ticket is a number that both peers send in their pings and
  // answers. Each answer increases it.
  KeepAlive(std::string uid, uint32_t ticket, Time now, Send send);

  uint32_t ticket() const { return ticket_; }
  bool isPeerLost() const;
  void LogPeerLoss() const;

  void OnPacket(const Packet& packet);
  // Must be called regularly while receiving is paused. Otherwise, the peer would seem to be lost,
  // because its answers aren't read.
  void ResetUnansweredPings() { unansweredPings_ = 0; }
  // Sends the pings and answers that are due. Returns when to call this function again.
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
