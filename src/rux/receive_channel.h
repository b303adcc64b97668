// Puts packets back into order, acknowledges them and makes messages of them again.
#pragma once

#include <deque>
#include <optional>
#include <string>

#include "rux/link.h"

namespace rux {

constexpr size_t kLongestMessage = 64 << 20;

class ReceiveChannel {
 public:
  ReceiveChannel(Link& link, uint8_t number) : link_(link), number_(number) {}

  void OnData(const Packet& packet, Time now);
  void OnNotify(const Packet& packet, Time now);
  // Repeats the ack for a while, since it may have got lost. Called every 50 ms.
  void OnTimer(Time now);

  // The next message that is complete.
  std::optional<std::string> TakeMessage();
  // The other end announces a message that can't be one.
  bool IsBroken() const;

 private:
  void Store(const Packet& packet);
  void NoteSequence(const Packet& packet);
  void SendAck(Time now);
  void Meter(size_t bytes, Time now);

  Link& link_;
  const uint8_t number_;

  uint16_t next_ = 0;                             // index
  std::deque<std::optional<std::string>> ahead_;  // from next_ on; the first one is missing
  std::string received_;                          // in order, from the start of a message on
  size_t taken_ = 0;                              // bytes of these that TakeMessage has returned

  uint16_t latest_ = 0;  // sequence
  int unacknowledged_ = 0;
  bool isUrgent_ = false;
  bool answersNotify_ = false;
  int repeats_ = 0;  // that are left
  Time lastAck_;

  uint64_t bytesPerSecond_ = 0;
  size_t metered_ = 0;
  Time meterStart_;
};

}  // namespace rux
