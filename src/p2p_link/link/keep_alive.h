// Pings a peer, answers its pings and finds out when it has gone.
#pragma once

#include <functional>
#include <string>

#include "base/clock.h"
#include "p2p_link/link/message.h"

namespace p2p_link {

// Used by one thread.
class KeepAlive {
 public:
  using Time = base::Clock::time_point;
  using Send = std::function<bool(const Packet&)>;  // false when it can't be sent

  // The uid is the device's; the ticket goes back and forth with the pings.
  KeepAlive(std::string uid, uint32_t ticket, Time now, Send send);

  uint32_t ticket() const { return ticket_; }
  bool isPeerLost() const;
  void LogLoss() const;

  void OnPacket(const Packet& packet);
  // The peer can't be heard just now.
  void Excuse() { unanswered_ = 0; }
  // Sends pings and answers when it is time to. Returns when the next one is due.
  Time Update(Time now);

 private:
  const std::string uid_;
  const Send send_;
  uint32_t ticket_;
  Time next_;
  bool owesPong_ = false;
  Time nextPong_{};
  int unanswered_ = 0;   // pings, since something has come from the peer
  bool isSent_ = false;  // the last one of them
};

}  // namespace p2p_link
