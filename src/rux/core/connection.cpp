#include "rux/core/connection.h"

#include <algorithm>
#include <utility>

namespace rux {
namespace {

using base::milliseconds;

constexpr milliseconds kSupervision{50};

uint32_t ClockOf(Time time) {
  return static_cast<uint32_t>(
      std::chrono::duration_cast<milliseconds>(time.time_since_epoch()).count());
}

}  // namespace

Connection::Connection(const Rules& rules, ConnectionOwner& owner, uint16_t id, uint32_t key,
                       Time now)
    : owner_(owner), id_(id), key_(key), route_(rules, owner), start_(now), lastReceive_(now) {
  options.config.dataWindowSize = rules.dataWindow;
  rate_ = (rules.version == Version::kOne ? MakeRateControlOne : MakeRateControlTwo)(traffic_,
                                                                                     options, now);
}

void Connection::Dial(const sockaddr_in& to, const std::optional<Relay>& relay, Time now) {
  isDialling_ = true;
  state_ = State::kDialling;
  route_.to = to;
  if (relay) {
    route_.relay = relay->address;
    route_.relayKey = relay->key;
  }
  start_ = now;
  SendHello(now);
}

// For a relayed stream, returns the relay's address, because the peer's own address isn't known.
sockaddr_in Connection::peer() const {
  if (!route_.relayKey) return route_.to;
  sockaddr_in address = route_.relay;
  if (isDialling_) address.sin_port = route_.to.sin_port;
  return address;
}

bool Connection::IsFromPeer(const sockaddr_in& from) const {
  return from.sin_addr.s_addr == source_.s_addr;
}

void Connection::OnPacket(const Packet& packet, const sockaddr_in& from, Time now) {
  route_.now = now;
  if (state_ == State::kOver) return;
  if (packet.type == Packet::kConnect) return OnHello(packet, from);
  if (state_ != State::kConnected || !IsFromPeer(from)) return;
  lastReceive_ = now;
  const auto channel = static_cast<Channel>(packet.channel);
  switch (packet.type) {
    case Packet::kTick:
      route_.Send({.type = Packet::kTickReply, .index = packet.index});
      [[fallthrough]];
    case Packet::kTickReply:
      rate_->OnTick(now);
      owner_.OnTick();
      break;
    case Packet::kAck:
      OnAck(packet);
      break;
    case Packet::kNotify:
      receiving_[channel].OnNotify(packet);
      break;
    case Packet::kData:
      receiving_[channel].OnData(packet);
      DeliverRead(channel);
      break;
    case Packet::kClose:
      Break(false);
      break;
    default:
      break;
  }
}

void Connection::OnHello(const Packet& packet, const sockaddr_in& from) {
  const auto hello = ReadHello(packet);
  const bool isAnswer = packet.index % 2 == 0;
  if (!hello || isDialling_ != isAnswer) return;
  // A peer or its relay can answer from another address than the one that the request was sent to.
  // So packets from all addresses are accepted until the peer is known.
  const bool isKnown = isDialling_ ? state_ != State::kConnected : !hasAnswered_;
  if (!isKnown && !IsFromPeer(from)) return;
  switch (packet.index) {
    case 1:
      OnFirstStep(packet, *hello, from);
      break;
    case 2:
      if (state_ == State::kConnected) return;
      if (state_ == State::kDialling) start_ = route_.now;
      state_ = State::kConnecting;
      route_.stream = hello->stream;
      peerClock_ = hello->dialledClock;
      Answer(3, {.diallingClock = ClockOf(route_.now), .dialledClock = peerClock_}, from);
      break;
    case 3:
      OnThirdStep(packet, *hello, from);
      break;
    case 4:
      if (state_ != State::kConnecting) return;
      source_ = from.sin_addr;
      if (!route_.relayKey) route_.to.sin_addr = from.sin_addr;
      Connect(packet, hello->diallingClock);
      break;
  }
}

void Connection::OnFirstStep(const Packet& packet, const Hello& hello, const sockaddr_in& from) {
  constexpr uint8_t kPeerIsConnecting = 1;
  if (state_ == State::kConnected && hello.state == kPeerIsConnecting) {
    return OnThirdStep(packet, hello, from);
  }
  if (state_ != State::kConnected) {
    route_.to = from;
    route_.stream = hello.stream;
    linkType = hello.linkType;
    linkIndex = hello.linkIndex;
    TakeRelay(packet, from);
  }
  isMultiCard = isMultiCard || hello.isMultiCard;
  source_ = from.sin_addr;
  hasAnswered_ = true;
  lastReceive_ = route_.now;
  TellClock(from);
}

// Sends this side's clock to the address that has asked for a connection. Only a peer that really
// receives packets there can return the clock in step 3.
void Connection::TellClock(const sockaddr_in& to) {
  Answer(2, {.dialledClock = ClockOf(route_.now) + key_}, to);
}

void Connection::OnThirdStep(const Packet& packet, const Hello& hello, const sockaddr_in& from) {
  if (!hasAnswered_) return;
  isMultiCard = isMultiCard || hello.isMultiCard;
  if (state_ == State::kConnecting) {
    // Some peers omit the clock when they repeat step 3. They get the clock again, so that they can
    // return it.
    const uint32_t ownClock = hello.dialledClock - key_;
    if (milliseconds(ClockOf(route_.now) - ownClock) > options.silence) return TellClock(from);
    TakeRelay(packet, from);
    linkType = hello.linkType;
    linkIndex = hello.linkIndex;
    // Send the answer first, because the owner may send data as soon as OnConnected is called.
    Answer(4, {.diallingClock = hello.diallingClock}, from);
    Connect(packet, ownClock);
  } else {
    Answer(4, {.diallingClock = hello.diallingClock}, from);
  }
}

void Connection::TakeRelay(const Packet& packet, const sockaddr_in& from) {
  if (!packet.relayKey) return;
  route_.relayKey = packet.relayKey;
  route_.relay = from;
}

void Connection::Answer(uint16_t step, Hello hello, const sockaddr_in& to) {
  hello.address = to;
  hello.stream = id_;
  if (step == 3) {
    hello.isMultiCard = isMultiCard;
    hello.linkType = linkType;
    hello.linkIndex = linkIndex;
  }
  const std::string payload = WriteHello(hello, step, true);
  route_.Send({.type = Packet::kConnect, .index = step, .payload = payload}, to);
}

// Completes the handshake. "echoedClock" is this side's own clock, which the peer has returned, or
// 0 if the peer has omitted it.
void Connection::Connect(const Packet& packet, uint32_t ownClock) {
  const Time now = route_.now;
  state_ = State::kConnected;
  lastReceive_ = lastPump_ = now;
  if (ownClock != 0) {
    const auto trip =
        std::max(milliseconds(static_cast<int32_t>(ClockOf(now) - ownClock)), milliseconds(1));
    traffic_.roundTrip = {.latest = route_.rules.firstRoundTrip * trip, .shortest = trip};
  }
  if (packet.relayKey && packet.isForwarded) owner_.OnRelayDone(*packet.relayKey);
  owner_.OnConnected();
}

void Connection::OnAck(const Packet& packet) {
  const auto channel = static_cast<Channel>(packet.channel);
  SendChannel& sending = sending_[channel];
  const size_t before = sending.onItsWay();
  rate_->OnAck(sending.OnAck(packet), route_.now);
  if (std::exchange(traffic_.forgivesLosses, false)) {
    for (SendChannel& one : sending_) one.ForgiveLosses();
  }
  if (std::exchange(traffic_.dropsAllowance, false)) allowance_ = std::min(allowance_, 0.0);
  while (const auto message = sending.arrived.Take()) owner_.OnWritten(channel, *message);
  if (sending.onItsWay() < before) owner_.OnRoom();
}

void Connection::DeliverRead(Channel channel) {
  Messages& messages = receiving_[channel].messages;
  while (const auto message = messages.Take()) owner_.OnRead(channel, *message);
  if (messages.IsBroken()) Refuse(route_.now);
}

void Connection::End() {
  state_ = State::kOver;
  for (SendChannel& channel : sending_) channel.Clear();
  for (ReceiveChannel& channel : receiving_) channel.Clear();
}

void Connection::Break(bool isSilent) {
  End();
  owner_.OnBroken(isSilent);
}

Time Connection::NextTime() const {
  if (state_ == State::kOver) return Time::max();
  const bool isBusy =
      state_ == State::kConnected && !(sending_[kMessages].IsIdle() && sending_[kData].IsIdle());
  return isBusy ? lastPump_ + options.pause : lastSupervision_ + kSupervision;
}

void Connection::OnTime(Time now) {
  route_.now = now;
  if (state_ == State::kOver) return;
  if (now - lastSupervision_ >= kSupervision) Supervise();
  if (state_ == State::kConnected) Pump();
}

void Connection::Supervise() {
  const Time now = route_.now;
  // While an application spent time in an event, packets may have arrived that haven't been handled
  // yet. So the time-outs only count the time until the previous run.
  const Time readUntil = std::exchange(lastSupervision_, now);
  if (state_ != State::kConnected) {
    if (readUntil - (isDialling_ ? start_ : lastReceive_) >
        (isDialling_ ? options.connect : options.silence)) {
      GiveUp();
    } else if (isDialling_) {
      SendHello(now);
    }
  } else if (readUntil - lastReceive_ > options.silence) {
    Break(true);
  } else {
    if (options.config.msgChannelOn) receiving_[kMessages].OnTimer();
    receiving_[kData].OnTimer();
    if (isDialling_) ShowLife(now);
  }
}

bool Connection::ShowLife(Time now) {
  if (state_ != State::kConnected || now - route_.lastSend <= options.tick) return false;
  route_.now = now;
  route_.Send({.type = Packet::kTick, .index = tick_++});
  return true;
}

void Connection::GiveUp() {
  End();
  if (route_.relayKey) owner_.OnRelayDone(*route_.relayKey);
  owner_.OnTimedOut();
}

void Connection::SendHello(Time now) {
  constexpr milliseconds kPause{200}, kPatience{1000};
  if (now - lastHello_ < kPause) return;
  route_.now = lastHello_ = now;
  // Send step 1 again now and then: a busy responder may have dropped this stream after its answer.
  const bool isFirst = state_ == State::kDialling || now - lastFirstStep_ >= kPatience;
  const uint16_t step = isFirst ? 1 : 3;
  if (isFirst) lastFirstStep_ = now;
  const std::string payload = WriteHello({.address = route_.to,
                                          .stream = id_,
                                          .dialledClock = peerClock_,
                                          .state = static_cast<uint8_t>(state_),
                                          .key = key_,
                                          .isMultiCard = isMultiCard,
                                          .linkType = linkType,
                                          .linkIndex = linkIndex},
                                         step, false);
  route_.Send({.type = Packet::kConnect, .index = step, .payload = payload});
}

// Sends as much as the rate allows. After a pause, one packet can be sent at once. Allowance that
// wasn't used is not saved for later.
void Connection::Pump() {
  constexpr std::chrono::duration<double> kLongest = milliseconds(50);
  const int64_t fixed = options.config.fixedRate;
  const double rate = static_cast<double>(fixed > 0 ? fixed : rate_->bytesPerSecond());
  const std::chrono::duration<double> elapsed = route_.now - lastPump_;
  const double earned = std::min(elapsed, kLongest).count() * rate;
  const auto packet = static_cast<double>(options.LargestPayload());
  lastPump_ = route_.now;
  allowance_ = std::min(allowance_ + earned, std::max(earned, packet));
  if (allowance_ <= 0) return;
  const bool isGrowing = rate_->IsGrowing();
  if (options.config.msgChannelOn) {
    allowance_ -=
        static_cast<double>(sending_[kMessages].Send(std::max<int64_t>(1, allowance_), isGrowing));
    traffic_.messagesWait = allowance_ <= 0 && sending_[kMessages].queued() > 0;
  }
  if (allowance_ <= 0) return;
  const int64_t sent = sending_[kData].Send(std::max<int64_t>(1, allowance_), isGrowing);
  allowance_ -= static_cast<double>(sent);
  if (sent == 0) rate_->OnNothingToSend();
}

void Connection::Close(Time now) {
  constexpr int64_t kMostLeft = 64 << 10;  // bytes that are sent regardless of the rate
  constexpr int kCopies = 4;               // because the peer doesn't acknowledge them
  route_.now = now;
  if (state_ == State::kConnected) {
    int64_t room = kMostLeft;
    // Send the remaining messages if they are short and the network isn't congested. Otherwise they
    // would fill the queues of the network, which would then drop the close packets.
    for (SendChannel& channel : sending_) {
      if (channel.IsCongested() || std::cmp_greater(channel.queued(), room)) continue;
      room -= channel.Send(room, false);
    }
    for (int i = 0; i < kCopies; ++i) route_.Send({.type = Packet::kClose});
  }
  End();
}

void Connection::Refuse(Time now) {
  if (state_ == State::kOver) return;
  Close(now);
  owner_.OnBroken(false);
}

}  // namespace rux
