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

  Sender(Outbox& out, size_t packetData, Time now);
  ~Sender() { --count_; }
  Sender(const Sender&) = delete;
  Sender& operator=(const Sender&) = delete;

  // Queues the data for sending. Data that doesn't fill a packet waits a little for more data.
  void Write(std::string_view bytes, Time now);
  void Flush(Time now) { Pack(1, now); }
  // Sends one packet of data, ahead of all packets that wait to be sent.
  void WriteUrgent(std::string_view bytes, Time now);
  // Handles the acknowledgement of the packets with these numbers. With `showsLoss`, unacknowledged
  // packets before them count as lost.
  void OnAcknowledged(uint64_t first, uint64_t last, bool showsLoss, Time now);
  void MeasureRoundTrip(Duration time);
  void Work(Time now);
  Time due() const;

  // Returns how long to wait for an acknowledgement before a packet is retransmitted. `tries` is
  // the number of retransmissions that weren't acknowledged: the time doubles with each of them.
  std::chrono::microseconds Patience(int tries) const;
  bool hasDelivered() const { return outgoing_.empty() && written_.empty(); }
  size_t unsent() const { return unsentBytes_; }
  double window() const { return window_; }

 private:
  struct Outgoing {
    Packet packet;
    size_t size;  // bytes of data
    Time sent = {};
    double window = 0;         // the congestion window when the packet was sent
    bool isOutOfTurn = false;  // retransmitted or urgent
    bool hasArrived = false;
  };
  struct Sending {
    uint64_t number;
    Time time;
  };

  void Pack(size_t least, Time now);
  void Queue(MsgType type, std::string_view data);
  void Send(uint64_t number, Time now);
  void SendNew(Time now);
  void SendLost(uint64_t before, Time sentBefore, Time now);
  bool IsCrowded() const;
  void UpdateWindow(Time now, bool isNew);

  inline static std::atomic<int> count_ = 0;  // number of senders in this process

  Outbox& out_;
  const size_t packetData_;
  Time lastWrite_;
  // Data that doesn't fill a packet yet.
  std::string written_;
  // All packets from the first unacknowledged one on.
  std::deque<Outgoing> outgoing_;
  // The number of the first packet in outgoing_.
  uint64_t firstNumber_ = 0;
  // The number of the next packet that is sent for the first time.
  uint64_t nextNumber_ = 0;
  // All packets before this number were checked for loss.
  uint64_t lossSeenUpTo_ = 0;
  // Retransmitted and urgent packets, in the order of sending. All others were sent in the order of
  // their numbers.
  std::deque<Sending> outOfTurn_;
  // Whether packets overtake each other on the network. A missing packet may then still arrive.
  bool hasDisorder_ = false;
  // When a packet was last acknowledged or retransmitted after a timeout, or when the first of the
  // packets in flight was sent.
  Time quietSince_;
  // How often the timeout has passed since the last acknowledgement.
  int quietTries_ = 0;
  // The number of packets that were sent but not acknowledged.
  size_t onTheirWay_ = 0;
  size_t unsentBytes_ = 0;
  // The congestion window: how many packets may be in flight.
  double window_;
  double fullWindow_;
  Time windowStart_;
  Time windowUpdated_;
  // Whether the window still grows as at the start, because it hasn't been too large yet.
  bool isBeginning_ = true;
  // The share of packets that got lost, averaged over about the last 128 packets.
  double lossRate_ = 0;
  std::chrono::microseconds roundTrip_{0};
  std::chrono::microseconds shortestRoundTrip_ = std::chrono::hours(1);
  std::chrono::microseconds variance_{0};
};

}  // namespace uidl::rdt
