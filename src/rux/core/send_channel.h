// Sends messages in order and sends again what got lost.
#pragma once

#include <deque>
#include <functional>
#include <string>

#include "rux/core/messages.h"
#include "rux/core/meter.h"
#include "rux/core/rate_control.h"
#include "rux/core/route.h"

namespace rux {

struct SendCounts {
  int64_t bytesArrived = 0;    // in order
  int64_t packetsArrived = 0;  // likewise
  int64_t packetsKnown = 0;    // to have arrived, whatever is missing before them
  int64_t packetsSent = 0;
  int64_t packetsRepeated = 0;
  int64_t notifies = 0;
};

class SendChannel {
 public:
  SendChannel(Route& route, Traffic& traffic, const Options& options, uint8_t number)
      : route_(route), traffic_(traffic), options_(options), number_(number) {}

  // A message in its frame.
  void Queue(std::string frame);
  size_t queued() const { return queued_; }
  size_t onItsWay() const { return onItsWay_; }
  bool IsIdle() const { return queued() == 0 && window_.empty(); }
  // Returns whether a packet has waited for its acknowledgement for so long that the line must be congested.
  bool IsCongested() const;

  // Sends packets until they have reached the budget; returns their bytes.
  int64_t Send(int64_t budget, bool isRateGrowing);
  // What it tells the rate control. Messages that have arrived can be taken from "arrived".
  AckNews OnAck(const Packet& ack);
  // What is on its way doesn't count as lost any more.
  void ForgiveLosses();
  void Clear();  // what nobody will get any more

  Messages arrived;
  SendCounts counts;
  uint16_t base() const { return base_; }
  size_t window() const { return window_.size(); }

 private:
  struct Sent {
    std::string payload;
    int64_t first = 0;     // sequence of the first transmission
    int64_t sequence = 0;  // of the latest one
    Time time = {};
    bool hasArrived = false;
    bool isLost = false;
    bool isForgiven = false;
  };

  std::string TakePayload();
  void Transmit(Sent& packet, size_t place, bool isRateGrowing);
  bool AsksForAck(bool isRateGrowing);
  void SendNotify();
  size_t MarkArrived(size_t place, size_t count);
  void Release();
  void FindLost();

  Route& route_;
  Traffic& traffic_;
  const Options& options_;
  const uint8_t number_;

  std::deque<std::string> queue_;  // frames
  size_t taken_ = 0;               // bytes of the first one that are in the window
  size_t queued_ = 0;              // bytes that aren't

  std::deque<Sent> window_;  // the first one hasn't arrived
  uint16_t base_ = 0;        // its index
  size_t onItsWay_ = 0;      // bytes in the window that haven't arrived
  size_t lost_ = 0;          // packets to send again

  // Packets tell the low 16 bits only. Others may have come round before a lost packet arrives.
  int64_t sequence_ = 0;
  int64_t latestArrived_ = -1;
  Time sampleTime_;  // when the packet was sent that gave the last round trip
  int idleAcks_ = 0;
  int64_t sequenceAtAck_ = 0;  // when the latest ack came
  uint16_t lastAckSequence_ = 0xFFFF;

  Meter meter_;
  int sinceAskedForAck_ = 0;
  bool mustAskForAck_ = true;
  Time lastRequest_;
  Time lastSend_;
  Time lastNotify_;
};

}  // namespace rux
