// The sending side of a channel: sends messages in order and retransmits lost packets.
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
  // These two count only packets that have arrived at the peer together with all earlier packets.
  int64_t bytesArrived = 0;
  int64_t packetsArrived = 0;
  // Counts all packets that have arrived at the peer.
  int64_t packetsKnown = 0;
  int64_t packetsSent = 0;
  int64_t packetsRepeated = 0;
  int64_t notifies = 0;
};

class SendChannel {
 public:
  SendChannel(Route& route, Traffic& traffic, const Options& options, uint8_t number)
      : route_(route), traffic_(traffic), options_(options), number_(number) {}

  // Queues a message that AddLengthPrefix has prepared.
  void Queue(std::string frame);
  size_t queued() const { return queued_; }
  size_t onItsWay() const { return onItsWay_; }
  bool IsIdle() const { return queued() == 0 && window_.empty(); }
  // Returns whether the network is congested: a packet has waited unusually long for its ack.
  bool IsCongested() const;

  // Sends packets until their payloads reach the budget. Returns the number of payload bytes sent.
  int64_t Send(int64_t budget, bool isRateGrowing);
  // Handles an ack and returns what the rate control needs to know about it. The messages that have
  // arrived at the peer can then be taken from deliveredMessages.
  AckNews OnAck(const Packet& ack);
  // If packets that are in flight now turn out to be lost, Traffic::lostBytes won't count them.
  void ForgiveLosses();
  // Discards everything that is queued or in flight.
  void Clear();

  Messages arrived;
  SendCounts counts;
  uint16_t base() const { return base_; }
  size_t window() const { return window_.size(); }

 private:
  struct Sent {
    std::string payload;
    int64_t first = 0;
    int64_t sequence = 0;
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

  std::deque<std::string> queue_;  // messages with their length prefixes
  // The first message in queue_ can already be partly in window_: this many of its bytes.
  size_t taken_ = 0;
  size_t queued_ = 0;  // bytes in queue_ that aren't in window_ yet

  // Packets that have been sent, from the first one that hasn't arrived.
  std::deque<Sent> window_;
  uint16_t base_ = 0;  // index of the first packet in window_
  size_t onItsWay_ = 0;
  size_t lost_ = 0;  // number of packets that must be retransmitted

  // Transmission numbers. Packets contain only their low 16 bits, which can repeat before a lost
  // packet arrives.
  int64_t sequence_ = 0;
  int64_t latestArrived_ = -1;
  Time sampleTime_;  // when the packet was sent that gave the latest round-trip time
  int idleAcks_ = 0;
  int64_t sequenceAtAck_ = 0;  // latestTransmission_ when the last ack arrived
  uint16_t lastAckSequence_ = 0xFFFF;

  Meter meter_;
  int sinceAskedForAck_ = 0;
  bool mustAskForAck_ = true;
  Time lastRequest_;
  Time lastSend_;
  Time lastNotify_;
};

}  // namespace rux
