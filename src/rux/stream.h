// One connection between two endpoints, as a state machine: it gets packets and the time, and
// sends packets. Its endpoint guards it.
//
// Connecting takes four steps. The dialling end repeats 1 and 3 until 2 and 4 answer them.
#pragma once

#include "rux/link.h"
#include "rux/rate_control.h"
#include "rux/receive_channel.h"
#include "rux/send_channel.h"

namespace rux {

enum Channel { kMessages, kData };  // messages go first

struct StreamLimits {
  std::chrono::seconds connect{10};
  std::chrono::seconds silence{10};  // until the other end counts as gone
  std::chrono::seconds tick{3};  // without sending, until the dialling end shows that it is there
  size_t unacknowledged = 8 << 20;  // bytes from which on no more data is taken
};

class Stream {
 public:
  enum class State { kDialling, kConnecting, kConnected, kOver = 4 };

  // The dialling end.
  Stream(uint16_t id, uint32_t key, const StreamLimits& limits, Link link, Time now);
  // The end that answers a first hello.
  Stream(uint16_t id, const Hello& hello, const StreamLimits& limits, Link link, Time now);
  Stream(const Stream&) = delete;

  State state() const { return state_; }
  bool isDialling() const { return isDialling_; }
  // Whether it was made for this hello, which may come several times.
  bool IsFor(const Hello& hello, const sockaddr_in& from) const;
  // Whether there are packets to send or on their way, so that OnTime is due within milliseconds.
  bool IsBusy() const;
  bool HasRoom() const;

  void Queue(std::span<const uint8_t> message, Channel channel);
  std::optional<std::string> TakeMessage();
  void OnPacket(const Packet& packet, const sockaddr_in& from, Time now);
  void OnTime(Time now);
  void Close();

 private:
  void Dial(Time now);
  void OnHello(const Packet& packet, const sockaddr_in& from, Time now);
  void Answer(uint16_t step, Hello hello, const sockaddr_in& to);
  void Connect(uint32_t ownClock, Time now);
  void Supervise(Time now);
  void Pump(Time now);

  const uint16_t id_;
  const uint32_t key_;
  const StreamLimits limits_;
  const bool isDialling_;
  Link link_;
  State state_;

  Time start_;
  Time lastDial_;
  Time lastReceive_;
  Time lastSupervision_;
  uint16_t tick_ = 1;

  RateControl rate_;
  double allowance_ = 0;  // bytes that may be sent now
  Time lastPump_;
  SendChannel sending_[2]{{link_, rate_, kMessages}, {link_, rate_, kData}};
  ReceiveChannel receiving_[2]{{link_, kMessages}, {link_, kData}};
};

}  // namespace rux
