#include "rux/stream.h"

#include <algorithm>

namespace rux {

using base::milliseconds;

Stream::Stream(uint16_t id, uint32_t key, const StreamLimits& limits, Link link, Time now)
    : id_(id),
      key_(key),
      limits_(limits),
      isDialling_(true),
      link_(link),
      state_(State::kDialling),
      start_(now),
      lastReceive_(now) {}

Stream::Stream(uint16_t id, const Hello& hello, const StreamLimits& limits, Link link, Time now)
    : id_(id),
      key_(hello.key),
      limits_(limits),
      isDialling_(false),
      link_(link),
      state_(State::kConnecting),
      start_(now),
      lastReceive_(now) {
  link_.stream = hello.stream;
}

bool Stream::IsFor(const Hello& hello, const sockaddr_in& from) const {
  return !isDialling_ && key_ == hello.key && link_.stream == hello.stream &&
         link_.to.sin_addr.s_addr == from.sin_addr.s_addr && link_.to.sin_port == from.sin_port;
}

bool Stream::IsBusy() const {
  return std::ranges::any_of(sending_, &SendChannel::CountUnacknowledged);
}

bool Stream::HasRoom() const {
  return sending_[kData].CountUnacknowledged() <= limits_.unacknowledged;
}

void Stream::Queue(std::span<const uint8_t> message, Channel channel) {
  sending_[channel].Queue(message);
}

std::optional<std::string> Stream::TakeMessage() {
  for (ReceiveChannel& channel : receiving_) {
    if (auto message = channel.TakeMessage()) return message;
  }
  return std::nullopt;
}

void Stream::OnPacket(const Packet& packet, const sockaddr_in& from, Time now) {
  if (state_ == State::kOver || from.sin_addr.s_addr != link_.to.sin_addr.s_addr) return;
  if (packet.type == Packet::kConnect) return OnHello(packet, from, now);
  if (state_ != State::kConnected) return;
  lastReceive_ = now;
  switch (packet.type) {
    case Packet::kTick:
      link_.Send({.type = Packet::kTickReply, .index = packet.index});
      break;
    case Packet::kAck:
      sending_[packet.channel].OnAck(packet, now);
      break;
    case Packet::kNotify:
      receiving_[packet.channel].OnNotify(packet, now);
      break;
    case Packet::kData:
      receiving_[packet.channel].OnData(packet, now);
      if (receiving_[packet.channel].IsBroken()) Close();
      break;
    case Packet::kClose:
      state_ = State::kOver;
      break;
    default:
      break;
  }
}

void Stream::OnHello(const Packet& packet, const sockaddr_in& from, Time now) {
  const auto hello = ReadHello(packet);
  const bool isAnswer = packet.index % 2 == 0;
  if (!hello || isDialling_ != isAnswer) return;
  switch (packet.index) {
    case 1:
      link_.relayKey = packet.relayKey;
      Answer(2, {.dialledClock = base::clock_ms()}, from);
      break;
    case 2:
      if (state_ == State::kConnected) return;
      state_ = State::kConnecting;
      link_.stream = hello->stream;
      Answer(3, {.diallingClock = base::clock_ms(), .dialledClock = hello->dialledClock}, from);
      break;
    case 3:
      if (state_ == State::kConnecting) Connect(hello->dialledClock, now);
      Answer(4, {.diallingClock = hello->diallingClock}, from);
      break;
    case 4:
      if (state_ == State::kConnecting) Connect(hello->diallingClock, now);
      break;
  }
}

void Stream::Answer(uint16_t step, Hello hello, const sockaddr_in& to) {
  hello.address = to;
  hello.stream = id_;
  const std::string payload = WriteHello(hello, step, true);
  link_.Send({.type = Packet::kConnect, .index = step, .payload = payload}, to);
}

// The own clock comes back, or 0 when a repeated step had none.
void Stream::Connect(uint32_t ownClock, Time now) {
  state_ = State::kConnected;
  lastReceive_ = lastPump_ = now;
  if (ownClock != 0) rate_.OnRoundTrip(milliseconds(base::clock_ms() - ownClock));
}

void Stream::OnTime(Time now) {
  constexpr milliseconds kSupervision{50};
  if (state_ == State::kOver) return;
  if (now - lastSupervision_ >= kSupervision) {
    lastSupervision_ = now;
    Supervise(now);
  }
  if (state_ == State::kConnected) Pump(now);
}

void Stream::Supervise(Time now) {
  if (state_ != State::kConnected) {
    if (now - start_ > limits_.connect) {
      state_ = State::kOver;
    } else if (isDialling_) {
      Dial(now);
    }
  } else if (now - lastReceive_ > limits_.silence) {
    state_ = State::kOver;
  } else {
    for (ReceiveChannel& channel : receiving_) channel.OnTimer(now);
    if (isDialling_ && now - link_.lastSend > limits_.tick) {
      link_.Send({.type = Packet::kTick, .index = tick_++});
    }
  }
}

void Stream::Dial(Time now) {
  constexpr milliseconds kPause{200};
  if (now - lastDial_ < kPause) return;
  lastDial_ = now;
  const uint16_t step = state_ == State::kDialling ? 1 : 3;
  const std::string payload = WriteHello(
      {.address = link_.to, .stream = id_, .state = static_cast<uint8_t>(state_), .key = key_},
      step, false);
  link_.Send({.type = Packet::kConnect, .index = step, .payload = payload});
}

// Lets out what the rate allows. A lone packet goes out at once; what wasn't used isn't saved up.
void Stream::Pump(Time now) {
  constexpr std::chrono::duration<double> kLongest = milliseconds(20);
  const std::chrono::duration<double> elapsed = now - lastPump_;
  const double earned = std::min(elapsed, kLongest).count() * rate_.bytesPerSecond();
  lastPump_ = now;
  allowance_ = std::min(allowance_ + earned, std::max(earned, double{kLargestPayload}));
  for (SendChannel& channel : sending_) {
    if (allowance_ > 0) allowance_ -= channel.Send(allowance_, now);
  }
}

void Stream::Close() {
  constexpr int kCopies = 4;  // since nobody acknowledges them
  if (state_ == State::kConnected) {
    for (int i = 0; i < kCopies; ++i) link_.Send({.type = Packet::kClose});
  }
  state_ = State::kOver;
}

}  // namespace rux
