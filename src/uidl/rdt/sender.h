// The sending half of a reliable stream. Sends packets as fast as the network can carry them, and
// retransmits lost packets.
#pragma once

#include <atomic>
#include <deque>

#include "uidl/rdt/outbox.h"

namespace uidl::rdt {

class Sender {
 public:
  using Duration = base::Clock::duration;

  Sender(Outbox& out, size_t packetDataSize, Time now);
  ~Sender() { --senderCount_; }
  Sender(const Sender&) = delete;
  Sender& operator=(const Sender&) = delete;

  // Queues the data for sending. Data that doesn't fill a packet waits up to 20 ms for more data.
  void Write(std::string_view bytes, Time now);
  void Flush(Time now) { MakePacketsFromWrittenData(1, now); }
  // Sends the data in one packet, before all packets that are waiting to be sent.
  void WriteUrgent(std::string_view bytes, Time now);
  // Marks the packets with the numbers from `first` to `last` as received. If areEarlierPacketsLost
  // is true, unacknowledged packets before `first` are probably lost and can be retransmitted.
  void MarkPacketsAsAcknowledged(uint64_t first, uint64_t last, bool areEarlierPacketsLost,
                                 Time now);
  void UpdateAverageRoundTrip(Duration roundTrip);
  void SendDuePackets(Time now);
  Time nextDueTime() const;

  // Returns how long to wait for an acknowledgement before a packet is retransmitted. `tries` is
  // the number of retransmissions that weren't acknowledged. Each of them doubles the timeout, up
  // to a limit.
  std::chrono::microseconds RetransmissionTimeout(int tries) const;
  bool hasDeliveredAllData() const { return outgoing_.empty() && unpackedData_.empty(); }
  size_t unacknowledgedBytes() const { return unacknowledgedBytes_; }
  double congestionWindow() const { return window_; }

 private:
  struct OutgoingPacket {
    Packet packet;
    size_t size;  // bytes of data
    Time sentAt = {};
    double window = 0;              // the congestion window when the packet was sent
    bool isSentOutOfOrder = false;  // retransmitted or urgent
    bool hasArrived = false;
  };
  struct Transmission {
    uint64_t number;
    Time time;
  };

  void MakePacketsFromWrittenData(size_t minBytes, Time now);
  void QueuePacket(MsgType type, std::string_view data);
  void SendPacket(uint64_t packetNumber, Time now);
  void SendNewPackets(Time now);
  void ResendLostPackets(uint64_t numberLimit, Time sendTimeLimit, Time now);
  bool IsCongested() const;
  void UpdateCongestionWindow(Time now, bool mustUpdateNow);

  inline static std::atomic<int> senderCount_ = 0;  // number of senders in this process

  Outbox& out_;
  const size_t packetDataSize_;
  Time lastWrite_;
  // Written data that doesn't fill a packet yet.
  std::string unpackedData_;
  // All packets from the first unacknowledged one on, including packets that weren't sent yet.
  std::deque<OutgoingPacket> outgoing_;
  // The number of the first packet in outgoing_.
  uint64_t firstNumber_ = 0;
  // The number of the next packet that will be sent for the first time.
  uint64_t nextNumber_ = 0;
  // The next packet to be checked for loss. Packets in sentOutOfOrder_ are checked separately.
  uint64_t lossCheckedUpTo_ = 0;
  // Retransmitted and urgent packets, in the order of sending. All other packets were sent in the
  // order of their numbers.
  std::deque<Transmission> sentOutOfOrder_;
  // Whether packets overtake each other on the network. If so, a missing packet may still arrive.
  bool hasReordering_ = false;
  // When the current retransmission timeout started. It starts when a packet is sent while no other
  // packet is in flight, and starts again after each acknowledgement and each timeout.
  Time timeoutStart_;
  // How many times in a row the retransmission timeout has passed without an acknowledgement.
  int timeoutCount_ = 0;
  // The number of packets that were sent but not acknowledged yet.
  size_t inFlight_ = 0;
  size_t unacknowledgedBytes_ = 0;
  // The congestion window: how many packets may be in flight at once.
  double window_;
  double windowBeforeLoss_;
  Time lossTime_;
  Time windowUpdated_;
  // True from the start of the stream until packets get lost because of congestion. The congestion
  // window grows quickly during this time.
  bool isInSlowStart_ = true;
  // The share of packets that got lost, averaged over about the last 128 packets.
  double lossRate_ = 0;
  std::chrono::microseconds roundTrip_{0};
  std::chrono::microseconds shortestRoundTrip_ = std::chrono::hours(1);
  std::chrono::microseconds variance_{0};
};

}  // namespace uidl::rdt
