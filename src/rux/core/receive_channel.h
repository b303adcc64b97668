// Puts packets back into order, acknowledges them and makes messages of them again.
#pragma once

#include <deque>
#include <string>

#include "rux/core/messages.h"
#include "rux/core/meter.h"
#include "rux/core/options.h"
#include "rux/core/route.h"

namespace rux {

struct ReceiveCounts {
  int64_t bytes = 0;  // in order
  int64_t doubles = 0;
  int64_t outOfWindow = 0;
};

class ReceiveChannel {
 public:
  static constexpr int kWindow = 8192;  // packets

  ReceiveChannel(Route& route, const Options& options, uint8_t number)
      : route_(route), options_(options), number_(number) {}

  // What has come in order can be taken from "messages".
  void OnData(const Packet& packet);
  void OnNotify(const Packet& packet);
  // Repeats the ack for a while, since it may have got lost. Called every 50 ms.
  void OnTimer();
  void Clear();

  Messages messages;
  ReceiveCounts counts;
  uint16_t next() const { return next_; }
  // Room of what waits for more: packets for one before them, and the beginning of a message.
  size_t held() const { return bytesAhead_ + messages.room(); }

 private:
  struct Early {
    uint16_t index;
    std::string payload;
  };

  void Store(const Packet& packet);
  void NoteSequence(const Packet& packet);
  void SendAck(base::milliseconds pause);

  Route& route_;
  const Options& options_;
  const uint8_t number_;

  uint16_t next_ = 0;        // index
  std::deque<Early> ahead_;  // packets behind it, in their order
  size_t bytesAhead_ = 0;

  uint16_t latest_ = 0;  // sequence
  int unacknowledged_ = 0;
  bool isUrgent_ = false;
  bool answersNotify_ = false;
  int repeats_ = 0;  // that are left
  Time lastAck_;
  Meter meter_;
};

}  // namespace rux
