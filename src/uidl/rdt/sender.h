// Sends what was written until it has arrived: as much at a time as the line carries, and again what
// gets lost.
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

  // What doesn't fill a packet waits a little for more.
  void Write(std::string_view bytes, Time now);
  void Flush(Time now) { Pack(1, now); }
  // One packet, ahead of what waits.
  void WriteUrgent(std::string_view bytes, Time now);
  // Those with these numbers have arrived. Showing a loss means that earlier ones should have, too.
  void OnAcknowledged(uint64_t first, uint64_t last, bool showsLoss, Time now);
  void MeasureRoundTrip(Duration time);
  void Work(Time now);
  Time due() const;

  // How long an answer may take. It doubles with each try that has had none.
  std::chrono::microseconds Patience(int tries) const;
  bool hasDelivered() const { return outgoing_.empty() && written_.empty(); }
  size_t unsent() const { return unsentBytes_; }  // bytes in packets that haven't arrived
  double window() const { return window_; }

 private:
  struct Outgoing {
    Packet packet;
    size_t size;  // of its data
    Time sent = {};
    double window = 0;         // when it was sent
    bool isOutOfTurn = false;  // sent again, or urgently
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

  inline static std::atomic<int> count_ = 0;  // of senders

  Outbox& out_;
  const size_t packetData_;
  Time lastWrite_;
  std::string written_;            // doesn't fill a packet yet
  std::deque<Outgoing> outgoing_;  // not yet arrived, and those behind
  uint64_t firstNumber_ = 0;       // of them
  uint64_t nextNumber_ = 0;        // of the next that is sent for the first time
  uint64_t lossSeenUpTo_ = 0;      // later ones haven't been found lost yet
  std::deque<Sending> outOfTurn_;  // the others were sent by their numbers
  bool hasDisorder_ = false;       // packets overtake each other, and aren't lost
  Time quietSince_;                // nothing has arrived, though something is on its way
  int quietTries_ = 0;             // to change that
  size_t onTheirWay_ = 0;
  size_t unsentBytes_ = 0;
  double window_;  // how many may be on their way
  double fullWindow_;
  Time windowStart_;
  Time windowUpdated_;
  bool isBeginning_ = true;  // the window hasn't been too large yet
  double lossRate_ = 0;      // of the last hundred or so
  std::chrono::microseconds roundTrip_{0};
  std::chrono::microseconds shortestRoundTrip_ = std::chrono::hours(1);
  std::chrono::microseconds variance_{0};
};

}  // namespace uidl::rdt
