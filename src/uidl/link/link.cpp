#include "uidl/link/link.h"

#include <algorithm>
#include <utility>

#include "uidl.h"
#include "uidl/link/hole_punching.h"
#include "uidl/link/wrong_passwords.h"

namespace uidl {
namespace {

bool IsPrivate(const sockaddr_in& address) {
  const uint32_t ip = ntohl(address.sin_addr.s_addr);
  return ip >> 24 == 10 || ip >> 20 == 0xAC1 || ip >> 16 == 0xC0A8;
}

}  // namespace

RandomId Link::MakeRandomId() {
  const auto word = [] { return uint32_t(base::RandomNumber()) << 1 | 1; };
  return {word(), word()};
}

std::shared_ptr<Link> Link::Create(const std::shared_ptr<Endpoint>& endpoint, Role role,
                                   std::string uid, const RandomId& id, const Options& options,
                                   std::shared_ptr<void> sessionSlot,
                                   std::shared_ptr<LinkOwner> owner) {
  const std::shared_ptr<Link> link(new Link(endpoint, role, std::move(uid), id, options,
                                            std::move(sessionSlot), std::move(owner)));
  endpoint->AddSessionHandler(link, role, id);
  endpoint->AddHandler(link);
  return link;
}

Link::Link(std::shared_ptr<Endpoint> endpoint, Role role, std::string uid, const RandomId& id,
           const Options& options, std::shared_ptr<void> sessionSlot,
           std::shared_ptr<LinkOwner> owner)
    : endpoint_(std::move(endpoint)),
      identity_(role, std::move(uid), id),
      options_(options),
      owner_(std::move(owner)),
      slot_(std::move(sessionSlot)),
      keepAlive_(role, options.timeout) {}

void Link::Close() {
  SessionStatus status;
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(isClosed_, true)) return;
    connectHandler_ = nullptr;
    status = std::exchange(status_, kInvalidSession);
  }
  changed_.notify_all();
  endpoint_->RemoveHandler(*this);
  if (MayCurrentThreadBlock()) callbackGate_.CloseAndWaitForCallbacks();
  if (owner_) owner_->OnSessionClosed(*this);
  Channels::ChannelArray channels;  // destroyed after mutex_ is unlocked
  const std::lock_guard lock(mutex_);
  channels = channels_.TurnOffAllChannels();
  slot_.reset();
  if (status == kConnected) SendCloseMessages();
}

void Link::EvictSession() {
  {
    const std::lock_guard lock(mutex_);
    slot_.reset();
    if (status_ == kConnected) SendCloseMessages();
  }
  EndSession(kRemoteTimeout);
}

void Link::SendCloseMessages() {
  if (path_.route() == RouteKind::kNone) return;
  const int copies = path_.route() < RouteKind::kRelay ? 3 : 5;
  for (int i = 0; i < copies; ++i) Send(path_.MakeCloseMessage());
}

Link::Info Link::info() const {
  const std::lock_guard lock(mutex_);
  Info info{.route = path_.route(),
            .destination = path_.destination().address,
            .peerPublicAddress = path_.peerPublicAddress(),
            .sentCount = channels_.CountSentMessages(),
            .receivedCount = channels_.CountReceivedMessages(),
            .peerVersion = path_.abilities().libraryVersion,
            .peerProtocol = path_.abilities().protocolVersion,
            .peerRouter = path_.peerRouterType(),
            .relayProtocol = path_.relay().protocolVersion};
  // On the local network, both sides are behind the same router.
  if (info.route == RouteKind::kLan) info.peerRouter = endpoint_->publicAddresses().routerType();
  return info;
}

void Link::SetConnectHandler(const MessageHandler& handler) {
  const std::lock_guard lock(mutex_);
  connectHandler_ = &handler;
}

void Link::WakeConnectHandler() const {
  const std::lock_guard lock(mutex_);
  if (connectHandler_) endpoint_->ScheduleHandler(*connectHandler_, Clock::now());
}

void Link::UseShortSessionId() {
  if (identity_.usesShortId.exchange(true)) return;
  endpoint_->AddSessionHandler(shared_from_this(), role(), id().ToShortId());
  // Another thread may have called Close before AddSessionHandler. In this case, remove the handler
  // again.
  if (isClosed()) endpoint_->RemoveHandler(*this);
}

void Link::SetPeerInfo(uint32_t libraryVersion, uint8_t protocolVersion, uint8_t routerType) {
  const std::lock_guard lock(mutex_);
  path_.SetPeerInfo(libraryVersion, protocolVersion, routerType);
}

void Link::StartRoundTripMeasurement(RouteKind route) {
  const std::lock_guard lock(mutex_);
  path_.StartRoundTripMeasurement(route, Clock::now());
}

bool Link::EnsureFreeSessionSlot() {
  return !owner_ || status() != kInvalidSession || owner_->EnsureFreeSessionSlot();
}

void Link::OpenDirectRoute(const Message& message, const Peer& from) {
  // If messages come from a private address, the peer is on the local network.
  const bool isLocal = IsPrivate(from.address) && !options_.countsPrivateAddressesAsP2p;
  OpenRoute(isLocal ? RouteKind::kLan : RouteKind::kP2p, message, from);
}

void Link::OpenRoute(RouteKind route, const Message& message, const Peer& from) {
  if (!EnsureFreeSessionSlot()) return;
  bool isOpening;
  std::function<void(RouteKind)> callback;
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_ || path_.route() <= route) return;
    isOpening = status_ == kInvalidSession;
    if (!isOpening && status_ != kConnected) return;
    if (isOpening) {
      if (!slot_) slot_ = endpoint_->ReserveSessionSlot();
      if (!slot_) return;
      status_ = kConnected;
      const auto now = Clock::now();
      keepAlive_.OnSessionOpened(now);
      path_.OnSessionOpened(route, message, now);
    }
    path_.SetRoute(route, from);
    callback = routeCallback_;
  }
  changed_.notify_all();
  if (callback) callbackGate_.RunIfOpen([&] { callback(route); });
  if (!isOpening) return;
  endpoint_->ScheduleHandler(*this, Clock::now());
  WakeConnectHandler();
  if (owner_) owner_->OnSessionOpened(*this);
}

void Link::SetRefusalReason(int reason) {
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kInvalidSession || refusalReason_ != 0) return;
    refusalReason_ = reason;
  }
  WakeConnectHandler();
}

int Link::refusalReason() const {
  const std::lock_guard lock(mutex_);
  return refusalReason_;
}

bool Link::UsesTransport(const MessageTransport& transport) const {
  const std::lock_guard lock(mutex_);
  return path_.destination().transport.get() == &transport;
}

bool Link::BypassesEndpointSocket() const {
  const std::lock_guard lock(mutex_);
  return path_.destination().transport != nullptr;
}

bool Link::UsesRelay(const sockaddr_in& relay, uint16_t relaySessionId) const {
  const std::lock_guard lock(mutex_);
  return identity_.relaySessionId == relaySessionId && IsSameAddress(path_.relay().address, relay);
}

bool Link::isClosed() const {
  const std::lock_guard lock(mutex_);
  return isClosed_;
}

bool Link::SendToTcpRelay(const Message& message) const {
  const std::lock_guard lock(mutex_);
  return path_.route() == RouteKind::kTcpRelay && Send(message);
}

SessionStatus Link::status() const {
  const std::lock_guard lock(mutex_);
  return status_;
}

const char* Link::routeName() const {
  const std::lock_guard lock(mutex_);
  return path_.route() == RouteKind::kLan   ? "LAN"
         : path_.route() == RouteKind::kP2p ? "P2P"
                                            : "RLY";
}

bool Link::HasOldDevice() const {
  const std::lock_guard lock(mutex_);
  return path_.abilities().IsOldDevice(path_.route());
}

milliseconds Link::RetransmissionTimeout() const {
  const std::lock_guard lock(mutex_);
  return path_.RetransmissionTimeout();
}

bool Link::MayTryLogin(const std::string& login) const {
  const std::lock_guard lock(mutex_);
  if (!owner_ ||
      owner_->wrongPasswords().MayTryLogin(path_.PasswordSenderAddress(), login, Clock::now()))
    return true;
  LogLimitReached(path_.PasswordSenderAddress(), "has tried too many passwords");
  return false;
}

bool Link::CheckPassword(const std::string& login, uint8_t channel,
                         const std::function<bool()>& checkPassword) {
  std::unique_lock lock(mutex_);
  WrongPasswords* const wrong = owner_ ? &owner_->wrongPasswords() : nullptr;
  if (wrong &&
      wrong->WasLoginJustRefused(path_.PasswordSenderAddress(), login, channel, Clock::now()))
    return false;
  lock.unlock();
  const bool isRight = checkPassword();
  if (isRight) SetPeerVerified();
  lock.lock();
  if (wrong && !isRight)
    wrong->AddWrongLogin(path_.PasswordSenderAddress(), login, channel, Clock::now());
  return isRight;
}

int Link::secondsWithoutMessage() const {
  const std::lock_guard lock(mutex_);
  return keepAlive_.secondsWithoutMessage();
}

void Link::SetTimeout(std::chrono::seconds timeout) {
  const std::lock_guard lock(mutex_);
  keepAlive_.SetTimeout(timeout);
}

bool Link::SetPartialScrambling(bool isOn) {
  const std::lock_guard lock(mutex_);
  return path_.SetPartialScrambling(isOn);
}

int Link::TurnOnChannel(uint8_t channel, ChannelSink& sink) {
  if (channel < kChannelCount) {
    const std::lock_guard lock(mutex_);
    if (channels_.HasSink(channel)) return UIDL_ER_NO_FREE_CHANNEL;
    channels_.inbox(channel) = {};
  }
  if (const int error = TurnOnChannel(channel); error != 0) return error;
  // The pointer doesn't own the sink. The sink's owner turns off the channel before it destroys the
  // sink.
  SetSink(channel, {std::shared_ptr<void>(), &sink});
  return 0;
}

int Link::TurnOnChannel(uint8_t channel) {
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return status_;
  return channels_.TurnOnChannel(channel);
}

int Link::TurnOnFreeChannel() {
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return status_;
  const int free = channels_.FindFreeChannel();
  if (free >= 0) channels_.TurnOnChannel(static_cast<uint8_t>(free));
  return free;
}

bool Link::IsChannelOn(uint8_t channel) const {
  const std::lock_guard lock(mutex_);
  return channels_.IsChannelOn(channel);
}

void Link::SetSink(uint8_t channel, std::shared_ptr<ChannelSink> sink, bool wantsIdleCalls) {
  // SwapSink moves the previous sink into the parameter "sink", which is destroyed after mutex_ is
  // unlocked.
  const std::lock_guard lock(mutex_);
  if (channel < kChannelCount) channels_.SwapSink(channel, sink, wantsIdleCalls);
}

void Link::SetRouteCallback(std::function<void(RouteKind)> callback) {
  RouteKind route;
  {
    const std::lock_guard lock(mutex_);
    routeCallback_ = callback;
    route = path_.route();
  }
  if (callback && route != RouteKind::kNone) callbackGate_.RunIfOpen([&] { callback(route); });
}

void Link::SetEndCallback(std::function<void(SessionStatus)> callback) {
  const std::lock_guard lock(mutex_);
  endCallback_.swap(callback);
}

void Link::TurnOffChannel(uint8_t channel) {
  if (channel >= kChannelCount) return;
  Channels::Channel off;  // destroyed after mutex_ is unlocked
  std::unique_lock lock(mutex_);
  off = channels_.TurnOffChannel(channel);
  changed_.notify_all();
  const ChannelSink* called = channels_.GetSinkBeingCalled(channel);
  if (!called || endpoint_->IsOnEndpointThread()) return;
  changed_.wait(lock, [&] { return channels_.GetSinkBeingCalled(channel) != called; });
}

int Link::GetWriteError(uint8_t channel) const {
  if (status_ != kConnected) return status_;
  if (!channels_.IsChannelOn(channel)) return UIDL_ER_CHANNEL_OFF;
  return path_.route() == RouteKind::kNone ? static_cast<int>(UIDL_ER_NO_PATH) : 0;
}

int Link::Write(uint8_t channel, std::span<const uint8_t> data) {
  if (data.size() > kMaxMessageSize) return UIDL_ER_INVALID_ARGUMENT;
  std::unique_lock lock(mutex_);
  if (const int error = GetWriteError(channel); error != 0) return error;
  const Message message =
      path_.MakeDataMessage(channel, channels_.TakeNextSequenceNumber(channel), data);
  const Peer to = path_.destination();
  lock.unlock();
  return endpoint_->Send(message, to) ? static_cast<int>(data.size()) : 0;
}

int Link::WriteAll(uint8_t channel, std::span<const std::span<const uint8_t>> messages) {
  std::unique_lock lock(mutex_);
  if (const int error = GetWriteError(channel); error != 0) return error;
  std::vector<Message> prepared;
  prepared.reserve(messages.size());
  for (const auto& data : messages) {
    if (data.size() > kMaxMessageSize) return UIDL_ER_INVALID_ARGUMENT;
    prepared.push_back(
        path_.MakeDataMessage(channel, channels_.TakeNextSequenceNumber(channel), data));
  }
  const Peer to = path_.destination();
  lock.unlock();
  endpoint_->Send(prepared, to);
  return 0;
}

int Link::Read(uint8_t channel, std::span<uint8_t> buffer, milliseconds timeout,
               ChannelInbox::ReceivedMessage& receivedMessage) {
  const auto deadline = Clock::now() + timeout;
  std::unique_lock lock(mutex_);
  if (status_ != kConnected) return status_;
  for (;;) {
    if (!channels_.IsChannelOn(channel)) {
      return isClosed_ ? UIDL_ER_INVALID_SESSION : UIDL_ER_CHANNEL_OFF;
    }
    if (auto next = channels_.inbox(channel).TakeNextMessage()) {
      receivedMessage = std::move(*next);
      const size_t length = std::min(buffer.size(), receivedMessage.data.size());
      std::copy_n(receivedMessage.data.begin(), length, buffer.begin());
      if (length > 0) return static_cast<int>(length);
      continue;
    }
    if (timeout == milliseconds(0)) return 0;
    if (status_ != kConnected) return status_;
    if (Clock::now() >= deadline) return UIDL_ER_TIMED_OUT;
    changed_.wait_until(lock, deadline);
  }
}

int Link::GetReliableWriteError() const {
  return status_ != kConnected ? status_ : path_.GetReliableMessageError();
}

int Link::WriteReliableMessage(uint8_t channel, std::span<const uint8_t> message) {
  if (message.size() > ReliableQueue::kMaxMessageSize) return UIDL_ER_RELIABLE_TOO_LONG;
  {
    const std::lock_guard lock(mutex_);
    if (const int error = GetReliableWriteError(); error != 0) return error;
    const int error = channels_.QueueReliableMessage(channel, message, Clock::now());
    if (error != 0) return error;
  }
  endpoint_->ScheduleHandler(*this, Clock::now());
  return 0;
}

int Link::DropReliableMessages(uint8_t channel) {
  Clock::time_point due;
  {
    const std::lock_guard lock(mutex_);
    if (const int error = GetReliableWriteError(); error != 0) {
      return error == UIDL_ER_RELAY_NOT_RELIABLE ? UIDL_ER_NOT_RELIABLE : error;
    }
    if (const int error = channels_.DropReliableMessages(channel, Clock::now()); error != 0)
      return error;
    due = channels_.nextDueTime();
  }
  endpoint_->ScheduleHandler(*this, due);
  return 0;
}

bool Link::AreReliableMessagesDelivered(uint8_t channel) const {
  const std::lock_guard lock(mutex_);
  return channels_.AreReliableMessagesDelivered(channel);
}

void Link::OnMessage(const Message& message, const Peer& from) {
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_ || status_ < kInvalidSession || !path_.IsFromPeer(message, from)) return;
  }
  switch (message.command()) {
    case MSG_RLY_SESSION_START:
      return OpenRelayedRoute(message, from);
    case MSG_KNOCK:
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
      AnswerHolePunchOrOpenRoute(*this, message, from);
      if (message.command() == MSG_KNOCK_RR) RecordPeerActivity(message, from);
      return;
    case MSG_DATA_FROM_CLIENT:
    case MSG_DATA_FROM_DEVICE:
    case MSG_RLY_DATA_IN1:
    case MSG_RLY_DATA_IN2:
      hasReceivedData_ = true;
      RecordPeerActivity(message, from);
      return message.flags() & Message::kIsReliable ? DeliverReliableData(message)
                                                    : DeliverData(message);
    case MSG_CLOSE_FROM_CLIENT:
    case MSG_CLOSE_FROM_DEVICE:
    case MSG_RLY_CLOSE_IN1:
    case MSG_RLY_CLOSE_IN2:
      return EndSession(kClosedByRemote);
    default:
      return RecordPeerActivity(message, from);
  }
}

void Link::OpenRelayedRoute(const Message& message, const Peer& from) {
  const bool isClient = role() == Role::kClient;
  const bool isRepeated = status() == kConnected;
  if (message.SessionId() && (isClient || isRepeated)) {
    Message answer(MSG_RLY_SESSION_START_R, isClient ? kToServer : kFromDeviceToServer, 44);
    answer.SetNumber16(12, message.Number16(36));
    answer.SetText(16, uid());
    answer.SetId(36, id());
    endpoint_->Send(answer, from);
  }
  if (isRepeated) return;
  const bool isKnown = owner_ && owner_->IsServer(from);
  {
    const std::lock_guard lock(mutex_);
    path_.StoreRelayInfo(message, from, isKnown);
  }
  OpenRoute(from.transport ? RouteKind::kTcpRelay : RouteKind::kRelay, message, from);
}

void Link::RecordPeerActivity(const Message& message, const Peer& from) {
  if (!PeerPath::IsRelayed(message)) OpenDirectRoute(message, from);
  const std::lock_guard lock(mutex_);
  keepAlive_.OnMessageReceived();
  path_.UpdatePeerAddress(message, from);
}

void Link::DeliverData(const Message& message) {
  const auto data = PeerPath::ReadData(message);
  const uint8_t channel = message.channel();
  if (!data || channel >= kChannelCount) return;
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return;
    const auto to = channels_.ReceiveMessage(channel, *data, message.Number16(6), Clock::now());
    if (to == Channels::Recipient::kReader) changed_.notify_all();
    if (to != Channels::Recipient::kSink) return;
  }
  CallSink(channel, [&](ChannelSink& sink) { sink.OnMessage(*data); });
  const std::lock_guard lock(mutex_);
  if (channels_.nextIdleCheck() != Clock::time_point::max()) {
    endpoint_->ScheduleHandler(*this, channels_.nextIdleCheck());
  }
}

void Link::DeliverReliableData(const Message& message) {
  const auto reliable = PeerPath::ReadReliableMessage(message);
  const std::lock_guard lock(mutex_);
  if (!reliable || status_ != kConnected) return;
  const auto answer = channels_.AnswerReliableMessage(*reliable);
  if (!answer) return;
  Send(path_.EncodeReliableMessage(*answer));
  changed_.notify_all();
}

Clock::time_point Link::RunDueTasks(Clock::time_point now) {
  auto action = KeepAlive::Action::kNone;
  std::vector<uint8_t> idle;
  Peer peer;
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return Clock::time_point::max();
    const bool hasRoute = path_.route() != RouteKind::kNone;
    if (now >= keepAlive_.nextDueTime()) action = keepAlive_.NextAction(path_.route(), now);
    if (action == KeepAlive::Action::kSendAlive && hasRoute) Send(path_.MakeKeepAliveMessage());
    for (const auto& one : channels_.GetReliableMessagesToSend(hasRoute, now))
      Send(path_.EncodeReliableMessage(one));
    idle = channels_.TakeIdleChannels(now);
    peer = path_.destination();
  }
  for (const uint8_t channel : idle) CallSink(channel, [](ChannelSink& sink) { sink.OnIdle(); });
  if (action == KeepAlive::Action::kSendPunch) SendHolePunchMessage(*this, MSG_KNOCK_R, peer);
  if (action == KeepAlive::Action::kEndSession) EndSession(kRemoteTimeout);
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return Clock::time_point::max();
  return std::min(keepAlive_.nextDueTime(), channels_.nextDueTime());
}

bool Link::IsConnectedTo(const std::string& uid) const {
  return role() == Role::kClient && identity_.uid == uid && status() == kConnected;
}

// The machine may be in another network now, where the peer's address isn't valid. Therefore the
// session has no route until the next message from the peer arrives.
void Link::OnNewSocket() {
  const std::lock_guard lock(mutex_);
  path_.ClearRoute();
}

void Link::EndSession(SessionStatus status) {
  std::function<void(SessionStatus)> callback;
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return;
    status_ = status;
    callback.swap(endCallback_);
  }
  changed_.notify_all();
  callbackGate_.RunIfOpen([&] {
    if (callback) callback(status);
    for (uint8_t channel = 0; channel < kChannelCount; ++channel) {
      CallSink(channel, [&](ChannelSink& sink) { sink.OnSessionEnd(status); });
    }
  });
}

template <class Function>
void Link::CallSink(uint8_t channel, Function function) {
  std::shared_ptr<ChannelSink> sink;
  {
    const std::lock_guard lock(mutex_);
    sink = channels_.BeginSinkCall(channel);
    if (!sink) return;
  }
  function(*sink);
  {
    const std::lock_guard lock(mutex_);
    channels_.EndSinkCall();
  }
  changed_.notify_all();
}

}  // namespace uidl
