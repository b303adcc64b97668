// The sending half of a reliable stream: sends packets as fast as the network can carry them, and
// retransmits lost packets until the peer has acknowledged them.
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

  // Queues the data for sending. Data that doesn't fill a packet waits a little for more data.
  void Write(std::string_view bytes, Time now);
  void Flush(Time now) { PackWrittenData(1, now); }
  // Sends one packet of data, ahead of all packets that wait to be sent.
  void WriteUrgent(std::string_view bytes, Time now);
  // Handles the acknowledgement of the packets with these numbers. With `showsLoss`, unacknowledged
  // packets before them count as lost.
  void OnAcknowledged(uint64_t first, uint64_t last, bool showsLoss, Time now);
  void AddRoundTrip(Duration roundTrip);
  void SendDuePackets(Time now);
  Time nextDueTime() const;

  // Returns how long to wait for an acknowledgement before a packet is retransmitted. `tries` is
  // the number of retransmissions that weren't acknowledged: the time doubles with each of them.
  std::chrono::microseconds RetransmissionTimeout(int tries) const;
  bool hasDeliveredAll() const { return outgoing_.empty() && unpackedData_.empty(); }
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

  void PackWrittenData(size_t minBytes, Time now);
  void QueuePacket(MsgType type, std::string_view data);
  void SendPacket(uint64_t packetNumber, Time now);
  void SendNewPackets(Time now);
  void ResendLostPackets(uint64_t beforeNumber, Time sentBefore, Time now);
  bool IsCongested() const;
  void UpdateCongestionWindow(Time now, bool isForced);

  inline static std::atomic<int> senderCount_ = 0;  // number of senders in this process

  Outbox& out_;
  const size_t packetDataSize_;
  Time lastWrite_;
  // Data that doesn't fill a packet yet.
  std::string unpackedData_;
  // All packets from the first unacknowledged one on.
  std::deque<OutgoingPacket> outgoing_;
  // The number of the first packet in outgoing_.
  uint64_t firstNumber_ = 0;
  // The number of the next packet that is sent for the first time.
  uint64_t nextNumber_ = 0;
  // All packets before this number were checked for loss.
  uint64_t lossCheckedUpTo_ = 0;
  // Retransmitted and urgent packets, in the order of sending. All others were sent in the order of
  // their numbers.
  std::deque<Transmission> sentOutOfOrder_;
  // Whether packets overtake each other on the network. A missing packet may then still arrive.
  bool hasReordering_ = false;
  // When a packet was last acknowledged or retransmitted after a timeout, or when the first of the
  // packets in flight was sent.
  Time lastProgress_;
  // How often the timeout has passed since the last acknowledgement.
  int timeoutCount_ = 0;
  // The number of packets that were sent but not acknowledged.
  size_t inFlight_ = 0;
  size_t unacknowledgedBytes_ = 0;
  // The congestion window: how many packets may be in flight.
  double window_;
  double windowBeforeLoss_;
  Time lossTime_;
  Time windowUpdated_;
  // Whether the window still grows as at the start, because it hasn't been too large yet.
  bool isInSlowStart_ = true;
  // The share of packets that got lost, averaged over about the last 128 packets.
  double lossRate_ = 0;
  std::chrono::microseconds roundTrip_{0};
  std::chrono::microseconds shortestRoundTrip_ = std::chrono::hours(1);
  std::chrono::microseconds variance_{0};
};

}  // namespace uidl::rdt
