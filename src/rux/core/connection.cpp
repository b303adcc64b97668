#include "rux/core/connection.h"

#include <algorithm>
#include <utility>

namespace rux {
namespace {

using base::milliseconds;

constexpr milliseconds kPeriodicInterval{50};

uint32_t ToClockMs(Time time) {
  return static_cast<uint32_t>(
      std::chrono::duration_cast<milliseconds>(time.time_since_epoch()).count());
}

}  // namespace

Connection::Connection(const VersionRules& rules, ConnectionOwner& owner, uint16_t streamId,
                       uint32_t key, Time now)
    : owner_(owner),
      streamId_(streamId),
      key_(key),
      route_(rules, owner),
      connectStart_(now),
      lastReceiveTime_(now) {
  options.config.dataWindowSize = rules.dataWindowSize;
  rateControl_ =
      (rules.version == Version::kOne ? MakeVersionOneRateControl : MakeVersionTwoRateControl)(
          traffic_, options, now);
}

void Connection::StartConnecting(const sockaddr_in& to, const std::optional<RelayRoute>& relay,
                                 Time now) {
  isInitiator_ = true;
  state_ = State::kUnanswered;
  route_.peerAddress = to;
  if (relay) {
    route_.relayAddress = relay->address;
    route_.relayKey = relay->key;
  }
  connectStart_ = now;
  SendHandshakeRequest(now);
}

// For a relayed stream, returns the relay's address, because the peer's own address isn't known.
sockaddr_in Connection::peerAddress() const {
  if (!route_.relayKey) return route_.peerAddress;
  sockaddr_in address = route_.relayAddress;
  if (isInitiator_) address.sin_port = route_.peerAddress.sin_port;
  return address;
}

bool Connection::IsFromPeer(const sockaddr_in& from) const {
  return from.sin_addr.s_addr == peerIp_.s_addr;
}

void Connection::OnPacket(const Packet& packet, const sockaddr_in& from, Time now) {
  route_.now = now;
  if (state_ == State::kClosed) return;
  if (packet.type == Packet::kConnect) return OnHandshakePacket(packet, from);
  if (state_ != State::kConnected || !IsFromPeer(from)) return;
  lastReceiveTime_ = now;
  const auto channel = static_cast<Channel>(packet.channel);
  switch (packet.type) {
    case Packet::kKeepAlive:
      route_.Send({.type = Packet::kKeepAliveReply, .index = packet.index});
      [[fallthrough]];
    case Packet::kKeepAliveReply:
      rateControl_->OnKeepAlive(now);
      owner_.OnKeepAlive();
      break;
    case Packet::kAck:
      OnAck(packet);
      break;
    case Packet::kAckRequest:
      receiveChannels_[channel].OnAckRequest(packet);
      break;
    case Packet::kData:
      receiveChannels_[channel].OnDataPacket(packet);
      DeliverReceivedMessages(channel);
      break;
    case Packet::kClose:
      Disconnect(false);
      break;
    default:
      break;
  }
}

void Connection::OnHandshakePacket(const Packet& packet, const sockaddr_in& from) {
  const auto handshake = DecodeHandshakeMessage(packet);
  const bool isAnswer = packet.index % 2 == 0;
  if (!handshake || isInitiator_ != isAnswer) return;
  // A peer or relay can answer from a different address than the one that the request was sent to.
  // So accept packets from all addresses until the peer's address is known.
  const bool acceptsAnyAddress = isInitiator_ ? state_ != State::kConnected : !hasAnsweredStep1_;
  if (!acceptsAnyAddress && !IsFromPeer(from)) return;
  switch (packet.index) {
    case 1:
      OnHandshakeStep1(packet, *handshake, from);
      break;
    case 2:
      if (state_ == State::kConnected) return;
      if (state_ == State::kUnanswered) connectStart_ = route_.now;
      state_ = State::kConnecting;
      route_.peerStreamId = handshake->streamId;
      peerClock_ = handshake->responderClock;
      SendHandshakeAnswer(
          3, {.initiatorClock = ToClockMs(route_.now), .responderClock = peerClock_}, from);
      break;
    case 3:
      OnHandshakeStep3(packet, *handshake, from);
      break;
    case 4:
      if (state_ != State::kConnecting) return;
      peerIp_ = from.sin_addr;
      if (!route_.relayKey) route_.peerAddress.sin_addr = from.sin_addr;
      FinishHandshake(packet, handshake->initiatorClock);
      break;
  }
}

void Connection::OnHandshakeStep1(const Packet& packet, const HandshakeMessage& handshake,
                                  const sockaddr_in& from) {
  constexpr uint8_t kPeerIsConnecting = 1;
  if (state_ == State::kConnected && handshake.state == kPeerIsConnecting) {
    return OnHandshakeStep3(packet, handshake, from);
  }
  if (state_ != State::kConnected) {
    route_.peerAddress = from;
    route_.peerStreamId = handshake.streamId;
    linkType = handshake.linkType;
    linkIndex = handshake.linkIndex;
    SetRelayFromPacket(packet, from);
  }
  isMultiCard = isMultiCard || handshake.isMultiCard;
  peerIp_ = from.sin_addr;
  hasAnsweredStep1_ = true;
  lastReceiveTime_ = route_.now;
  SendHandshakeStep2(from);
}

// Sends this side's clock to the address that has requested a connection. Only a peer that really
// receives packets there can return the clock in step 3.
void Connection::SendHandshakeStep2(const sockaddr_in& to) {
  SendHandshakeAnswer(2, {.responderClock = ToClockMs(route_.now) + key_}, to);
}

void Connection::OnHandshakeStep3(const Packet& packet, const HandshakeMessage& handshake,
                                  const sockaddr_in& from) {
  if (!hasAnsweredStep1_) return;
  isMultiCard = isMultiCard || handshake.isMultiCard;
  if (state_ == State::kConnecting) {
    // Some peers omit this side's clock when they repeat step 3. Send step 2 again, which contains
    // the clock.
    const uint32_t ownClock = handshake.responderClock - key_;
    if (milliseconds(ToClockMs(route_.now) - ownClock) > options.receiveTimeout)
      return SendHandshakeStep2(from);
    SetRelayFromPacket(packet, from);
    linkType = handshake.linkType;
    linkIndex = handshake.linkIndex;
    // Send the answer first, because the owner may send data as soon as OnConnected is called.
    SendHandshakeAnswer(4, {.initiatorClock = handshake.initiatorClock}, from);
    FinishHandshake(packet, ownClock);
  } else {
    SendHandshakeAnswer(4, {.initiatorClock = handshake.initiatorClock}, from);
  }
}

void Connection::SetRelayFromPacket(const Packet& packet, const sockaddr_in& from) {
  if (!packet.relayKey) return;
  route_.relayKey = packet.relayKey;
  route_.relayAddress = from;
}

void Connection::SendHandshakeAnswer(uint16_t step, HandshakeMessage handshake,
                                     const sockaddr_in& to) {
  handshake.address = to;
  handshake.streamId = streamId_;
  if (step == 3) {
    handshake.isMultiCard = isMultiCard;
    handshake.linkType = linkType;
    handshake.linkIndex = linkIndex;
  }
  const std::string payload = EncodeHandshakeMessage(handshake, step, true);
  route_.Send({.type = Packet::kConnect, .index = step, .payload = payload}, to);
}

// Completes the handshake. "echoedClock" is this side's own clock, which the peer has returned, or
// 0 if the peer has omitted it.
void Connection::FinishHandshake(const Packet& packet, uint32_t echoedClock) {
  const Time now = route_.now;
  state_ = State::kConnected;
  lastReceiveTime_ = lastAllowanceUpdate_ = now;
  if (echoedClock != 0) {
    const auto trip =
        std::max(milliseconds(static_cast<int32_t>(ToClockMs(now) - echoedClock)), milliseconds(1));
    traffic_.roundTrip = {.latest = route_.rules.initialRoundTripFactor * trip, .shortest = trip};
  }
  if (packet.relayKey && packet.isForwarded) owner_.OnRelayRegistrationUnneeded(*packet.relayKey);
  owner_.OnConnected();
}

void Connection::OnAck(const Packet& packet) {
  const auto channel = static_cast<Channel>(packet.channel);
  SendChannel& sending = sendChannels_[channel];
  const size_t before = sending.bytesInFlight();
  rateControl_->OnAck(sending.OnAck(packet), route_.now);
  if (std::exchange(traffic_.mustIgnoreLosses, false)) {
    for (SendChannel& one : sendChannels_) one.IgnoreCurrentLosses();
  }
  if (std::exchange(traffic_.mustResetAllowance, false)) allowance_ = std::min(allowance_, 0.0);
  while (const auto message = sending.deliveredMessages.TakeMessage())
    owner_.OnMessageDelivered(channel, *message);
  if (sending.bytesInFlight() < before) owner_.OnDataAcknowledged();
}

void Connection::DeliverReceivedMessages(Channel channel) {
  MessageBuffer& messages = receiveChannels_[channel].messages;
  while (const auto message = messages.TakeMessage()) owner_.OnMessageReceived(channel, *message);
  if (messages.IsNextMessageTooLong()) Abort(route_.now);
}

void Connection::EnterClosedState() {
  state_ = State::kClosed;
  for (SendChannel& channel : sendChannels_) channel.Clear();
  for (ReceiveChannel& channel : receiveChannels_) channel.Clear();
}

void Connection::Disconnect(bool hasTimedOut) {
  EnterClosedState();
  owner_.OnDisconnected(hasTimedOut);
}

Time Connection::NextTaskTime() const {
  if (state_ == State::kClosed) return Time::max();
  const bool isBusy = state_ == State::kConnected &&
                      !(sendChannels_[kMessages].IsIdle() && sendChannels_[kData].IsIdle());
  return isBusy ? lastAllowanceUpdate_ + options.sendInterval
                : lastPeriodicRun_ + kPeriodicInterval;
}

void Connection::RunTimersAndSendData(Time now) {
  route_.now = now;
  if (state_ == State::kClosed) return;
  if (now - lastPeriodicRun_ >= kPeriodicInterval) RunTimers();
  if (state_ == State::kConnected) SendAllowedData();
}

void Connection::RunTimers() {
  const Time now = route_.now;
  // Measure timeouts up to the previous run of this function. Packets that have arrived since then
  // may still be unread, for example because an event callback took a long time.
  const Time receivedUntil = std::exchange(lastPeriodicRun_, now);
  if (state_ != State::kConnected) {
    if (receivedUntil - (isInitiator_ ? connectStart_ : lastReceiveTime_) >
        (isInitiator_ ? options.connectTimeout : options.receiveTimeout)) {
      OnConnectTimeout();
    } else if (isInitiator_) {
      SendHandshakeRequest(now);
    }
  } else if (receivedUntil - lastReceiveTime_ > options.receiveTimeout) {
    Disconnect(true);
  } else {
    if (options.config.msgChannelOn) receiveChannels_[kMessages].SendOrRepeatAck();
    receiveChannels_[kData].SendOrRepeatAck();
    if (isInitiator_) SendKeepAliveIfDue(now);
  }
}

bool Connection::SendKeepAliveIfDue(Time now) {
  if (state_ != State::kConnected || now - route_.lastSendTime <= options.keepAliveInterval)
    return false;
  route_.now = now;
  route_.Send({.type = Packet::kKeepAlive, .index = keepAliveNumber_++});
  return true;
}

void Connection::OnConnectTimeout() {
  EnterClosedState();
  if (route_.relayKey) owner_.OnRelayRegistrationUnneeded(*route_.relayKey);
  owner_.OnConnectTimedOut();
}

void Connection::SendHandshakeRequest(Time now) {
  constexpr milliseconds kRepeatInterval{200}, kStep1Interval{1000};
  if (now - lastHandshakeRequest_ < kRepeatInterval) return;
  route_.now = lastHandshakeRequest_ = now;
  // Repeat step 1 regularly, because a busy responder may have dropped the stream after its answer.
  const bool isFirst = state_ == State::kUnanswered || now - lastStep1_ >= kStep1Interval;
  const uint16_t step = isFirst ? 1 : 3;
  if (isFirst) lastStep1_ = now;
  const std::string payload = EncodeHandshakeMessage({.address = route_.peerAddress,
                                                      .streamId = streamId_,
                                                      .responderClock = peerClock_,
                                                      .state = static_cast<uint8_t>(state_),
                                                      .attemptId = key_,
                                                      .isMultiCard = isMultiCard,
                                                      .linkType = linkType,
                                                      .linkIndex = linkIndex},
                                                     step, false);
  route_.Send({.type = Packet::kConnect, .index = step, .payload = payload});
}

// Sends as much data as the rate allows. Unused allowance expires, except for the size of one
// packet.
void Connection::SendAllowedData() {
  constexpr std::chrono::duration<double> kMaxElapsed = milliseconds(50);
  const int64_t fixedRate = options.config.fixedRate;
  const double rate =
      static_cast<double>(fixedRate > 0 ? fixedRate : rateControl_->bytesPerSecond());
  const std::chrono::duration<double> elapsed = route_.now - lastAllowanceUpdate_;
  const double newAllowance = std::min(elapsed, kMaxElapsed).count() * rate;
  const auto packetSize = static_cast<double>(options.MaxPayloadSize());
  lastAllowanceUpdate_ = route_.now;
  allowance_ = std::min(allowance_ + newAllowance, std::max(newAllowance, packetSize));
  if (allowance_ <= 0) return;
  const bool isGrowing = rateControl_->IsRampingUp();
  if (options.config.msgChannelOn) {
    allowance_ -= static_cast<double>(
        sendChannels_[kMessages].SendPackets(std::max<int64_t>(1, allowance_), isGrowing));
    traffic_.areMessagesWaiting = allowance_ <= 0 && sendChannels_[kMessages].queuedBytes() > 0;
  }
  if (allowance_ <= 0) return;
  const int64_t sent =
      sendChannels_[kData].SendPackets(std::max<int64_t>(1, allowance_), isGrowing);
  allowance_ -= static_cast<double>(sent);
  if (sent == 0) rateControl_->OnNoDataToSend();
}

void Connection::Close(Time now) {
  // When closing, up to this many remaining bytes are sent regardless of the rate.
  constexpr int64_t kMaxRemainingBytes = 64 << 10;
  constexpr int kClosePackets = 4;  // more than one, because the peer doesn't acknowledge them
  route_.now = now;
  if (state_ == State::kConnected) {
    int64_t remainingBudget = kMaxRemainingBytes;
    // Send the remaining messages if they are short and the network isn't congested. Otherwise they
    // would fill the queues of the network, which would then drop the close packets.
    for (SendChannel& channel : sendChannels_) {
      if (channel.IsCongested() || std::cmp_greater(channel.queuedBytes(), remainingBudget))
        continue;
      remainingBudget -= channel.SendPackets(remainingBudget, false);
    }
    for (int i = 0; i < kClosePackets; ++i) route_.Send({.type = Packet::kClose});
  }
  EnterClosedState();
}

void Connection::Abort(Time now) {
  if (state_ == State::kClosed) return;
  Close(now);
  owner_.OnDisconnected(false);
}

}  // namespace rux
