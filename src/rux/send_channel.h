// Sends messages in order and sends again what got lost.
#pragma once

#include <deque>
#include <span>
#include <string>

#include "rux/link.h"
#include "rux/rate_control.h"

namespace rux {

// A message goes out as its length, a big-endian u32, and its bytes, cut without regard to where
// one ends.
class SendChannel {
 public:
  SendChannel(Link& link, RateControl& rate, uint8_t number)
      : link_(link), rate_(rate), number_(number) {}

  void Queue(std::span<const uint8_t> message);
  // Of all that is queued or on its way.
  size_t CountUnacknowledged() const { return queue_.size() + onItsWay_; }

  // Sends packets until they have reached the budget; returns their bytes.
  size_t Send(int64_t budget, Time now);
  void OnAck(const Packet& ack, Time now);

 private:
  struct Sent {
    std::string payload;
    uint16_t sequence = 0;  // of the latest transmission
    Time time = {};
    int round = 0;
    bool hasArrived = false;
    bool isLost = false;
  };

  void Transmit(Sent& packet, size_t place, Time now);
  bool AsksForAck(Time now);
  void SendNotify(Time now);
  size_t MarkArrived(size_t place, size_t count, Time now);
  void FindLost(Time now);

  Link& link_;
  RateControl& rate_;
  const uint8_t number_;

  std::deque<uint8_t> queue_;
  std::deque<Sent> window_;  // the first one hasn't arrived
  uint16_t base_ = 0;        // its index
  size_t onItsWay_ = 0;      // bytes in the window that haven't arrived
  size_t lost_ = 0;          // packets to send again

  uint16_t sequence_ = 0;
  uint16_t latestArrived_ = 0;  // sequence
  int sinceAskedForAck_ = 0;
  Time askedForAck_;
  Time lastNotify_;
};

}  // namespace rux
