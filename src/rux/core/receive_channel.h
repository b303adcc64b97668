// The receiving side of a channel: puts packets into order, acknowledges them and splits their
// content into messages.
#pragma once

#include <deque>
#include <string>

#include "rux/core/messages.h"
#include "rux/core/meter.h"
#include "rux/core/options.h"
#include "rux/core/route.h"

namespace rux {

struct ReceiveCounts {
  int64_t bytes = 0;  // without duplicates and without packets that wait for an earlier packet
  int64_t doubles = 0;
  int64_t outOfWindow = 0;
};

class ReceiveChannel {
 public:
  // How many packets, from the next expected one on, can be stored.
  static constexpr int kWindow = 8192;

  ReceiveChannel(Route& route, const Options& options, uint8_t number)
      : route_(route), options_(options), number_(number) {}

  // Handles a data packet. Call messages.TakeMessage() afterwards to get the complete messages.
  void OnData(const Packet& packet);
  void OnNotify(const Packet& packet);
  // Sends an ack if packets haven't been acknowledged yet. Otherwise repeats the last ack a few
  // times, because it may have been lost. Must be called every 50 ms.
  void OnTimer();
  void Clear();

  Messages messages;
  ReceiveCounts counts;
  uint16_t next() const { return next_; }
  // Returns the memory used by packets that wait for an earlier packet, and by incomplete messages.
  size_t held() const { return bytesAhead_ + messages.room(); }

 private:
  // A packet that has arrived before an earlier one.
  struct Early {
    uint16_t index;
    std::string payload;
  };

  void Store(const Packet& packet);
  void NoteSequence(const Packet& packet);
  // Sends an ack if the last one is older than "interval", or if mustAckNow_ is set.
  void SendAck(base::milliseconds pause);

  Route& route_;
  const Options& options_;
  const uint8_t number_;

  uint16_t next_ = 0;        // the next packet that is expected
  std::deque<Early> ahead_;  // sorted by index
  size_t bytesAhead_ = 0;

  uint16_t latest_ = 0;
  int unacknowledged_ = 0;
  bool isUrgent_ = false;
  bool answersNotify_ = false;
  int repeats_ = 0;
  Time lastAck_;
  Meter meter_;
};

}  // namespace rux
