// Puts packets back into order, acknowledges them and makes messages of them again.
#pragma once

#include <deque>
#include <optional>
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
  void Clear() { ahead_.clear(); }

  Messages messages;
  ReceiveCounts counts;
  uint16_t next() const { return next_; }

 private:
  void Store(const Packet& packet);
  void NoteSequence(const Packet& packet);
  void SendAck(base::milliseconds pause);

  Route& route_;
  const Options& options_;
  const uint8_t number_;

  uint16_t next_ = 0;                             // index
  std::deque<std::optional<std::string>> ahead_;  // from next_ on; the first one is missing

  uint16_t latest_ = 0;  // sequence
  int unacknowledged_ = 0;
  bool isUrgent_ = false;
  bool answersNotify_ = false;
  int repeats_ = 0;  // that are left
  Time lastAck_;
  Meter meter_;
};

}  // namespace rux
