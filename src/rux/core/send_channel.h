// The sending side of a channel: sends messages in order and retransmits lost packets.
#pragma once

#include <deque>
#include <functional>
#include <string>

#include "rux/core/message_buffer.h"
#include "rux/core/rate_control.h"
#include "rux/core/rate_meter.h"
#include "rux/core/route.h"

namespace rux {

struct SendCounts {
  // These two numbers count a packet only when all earlier packets have arrived at the peer, too.
  int64_t bytesDelivered = 0;
  int64_t packetsDelivered = 0;
  // Counts each packet as soon as it has arrived at the peer, even if earlier packets are missing.
  int64_t packetsAcknowledged = 0;
  int64_t packetsSent = 0;
  int64_t packetsRetransmitted = 0;
  int64_t ackRequestPackets = 0;
};

class SendChannel {
 public:
  SendChannel(Route& route, Traffic& traffic, const Options& options, uint8_t channelNumber)
      : route_(route), traffic_(traffic), options_(options), channelNumber_(channelNumber) {}

  // Queues a message that AddLengthPrefix has prepared.
  void QueueMessage(std::string prefixedMessage);
  size_t queuedBytes() const { return queuedBytes_; }
  size_t bytesInFlight() const { return bytesInFlight_; }
  bool IsIdle() const { return queuedBytes() == 0 && window_.empty(); }
  // Returns whether the network is congested: a packet has waited unusually long for its ack.
  bool IsCongested() const;

  // Sends packets until "byteBudget" bytes of payload are reached, the queue is empty or the window
  // is full. Returns the number of payload bytes sent. If "isRampingUp" is true, fewer packets
  // request an ack.
  int64_t SendPackets(int64_t byteBudget, bool isRampingUp);
  // Handles an ack and returns what the rate control needs to know about it. Afterwards,
  // deliveredMessages contains the messages that have arrived at the peer.
  AckResult OnAck(const Packet& ack);
  // If packets that are in flight now turn out to be lost, Traffic::lostBytes won't count them.
  void IgnoreCurrentLosses();
  // Discards everything that is queued or in flight.
  void Clear();

  MessageBuffer deliveredMessages;
  SendCounts counts;
  uint16_t windowStartIndex() const { return windowStart_; }
  size_t packetsInWindow() const { return window_.size(); }

 private:
  struct SentPacket {
    std::string payload;
    int64_t firstTransmission = 0;
    int64_t latestTransmission = 0;
    Time sendTime = {};
    bool hasArrived = false;
    bool isLost = false;
    bool isLossIgnored = false;
  };

  std::string TakeNextPayload();
  void Transmit(SentPacket& packet, size_t windowPosition, bool isRampingUp);
  bool MustRequestAck(bool isRampingUp);
  void SendAckRequest();
  // Returns the total size of those packets that weren't marked before.
  size_t MarkPacketsAsArrived(size_t firstPosition, size_t packetCount);
  void RemoveDeliveredPackets();
  void MarkLostPackets();

  Route& route_;
  Traffic& traffic_;
  const Options& options_;
  const uint8_t channelNumber_;

  std::deque<std::string> queue_;  // messages with their length prefixes
  // How many bytes of the first message in queue_ are already in window_. A message can be split
  // into several packets.
  size_t sentBytesOfFirst_ = 0;
  size_t queuedBytes_ = 0;  // bytes in queue_ that aren't in window_ yet

  // The packets that have been sent, starting with the first one that hasn't arrived at the peer.
  std::deque<SentPacket> window_;
  uint16_t windowStart_ = 0;  // index of the first packet in window_
  size_t bytesInFlight_ = 0;
  size_t lostPackets_ = 0;  // number of packets that must be retransmitted

  // Packets contain only the low 16 bits of these two transmission numbers.
  int64_t latestTransmission_ = 0;
  int64_t latestArrivedTransmission_ = -1;
  // Send time of the packet that was used to measure the latest round-trip time.
  Time roundTripSendTime_;
  int idleAcks_ = 0;
  int64_t transmissionAtLastAck_ = 0;  // value of latestTransmission_ when the last ack arrived
  uint16_t lastAckTransmission_ = 0xFFFF;

  RateMeter rateMeter_;
  int packetsSinceRequest_ = 0;
  bool mustRequestAck_ = true;
  Time lastAckRequest_;
  Time lastSendTime_;
  Time lastAckRequestPacket_;
};

}  // namespace rux
