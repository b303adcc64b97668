// The receiving side of a channel: puts packets into order, acknowledges them and splits their
// content into messages.
#pragma once

#include <deque>
#include <string>

#include "rux/core/message_buffer.h"
#include "rux/core/options.h"
#include "rux/core/rate_meter.h"
#include "rux/core/route.h"

namespace rux {

struct ReceiveCounts {
  int64_t bytes = 0;  // bytes received in order, without duplicates
  int64_t duplicates = 0;
  int64_t outOfWindow = 0;
};

class ReceiveChannel {
 public:
  // Size of the receive window in packets. Packets that arrive out of order are stored if they are
  // in this window, which begins with the next expected packet.
  static constexpr int kWindowSize = 8192;

  ReceiveChannel(Route& route, const Options& options, uint8_t channelNumber)
      : route_(route), options_(options), channelNumber_(channelNumber) {}

  // Handles a data packet. Call messages.TakeMessage() afterwards to get the complete messages.
  void OnDataPacket(const Packet& packet);
  void OnAckRequest(const Packet& packet);
  // Sends an ack for new packets, or repeats the last ack a few times in case it was lost. Must be
  // called every 50 ms.
  void SendOrRepeatAck();
  void Clear();

  MessageBuffer messages;
  ReceiveCounts counts;
  uint16_t nextExpectedPacketIndex() const { return nextExpectedIndex_; }
  // Returns how many bytes of memory are used by packets that arrived out of order and by
  // incomplete messages.
  size_t bufferedBytes() const { return earlyBytes_ + messages.memoryUsed(); }

 private:
  // A packet that has arrived out of order and waits for an earlier packet.
  struct EarlyPacket {
    uint16_t index;
    std::string payload;
  };

  void StorePacket(const Packet& packet);
  void UpdateLatestTransmission(const Packet& packet);
  // Sends an ack if the last one is older than the given time, or if mustAckNow_ is set.
  void SendAckIfDue(base::milliseconds minInterval);

  Route& route_;
  const Options& options_;
  const uint8_t channelNumber_;

  uint16_t nextExpectedIndex_ = 0;        // index of the first packet that hasn't arrived
  std::deque<EarlyPacket> earlyPackets_;  // sorted by index
  size_t earlyBytes_ = 0;

  uint16_t latestTransmission_ = 0;
  int packetsSinceAck_ = 0;
  bool mustAckNow_ = false;
  bool answersAckRequest_ = false;
  int remainingRepeats_ = 0;
  Time lastAckTime_;
  RateMeter rateMeter_;
};

}  // namespace rux
