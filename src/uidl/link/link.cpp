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

RandomId Link::NewId() {
  const auto word = [] { return uint32_t(base::RandomNumber()) << 1 | 1; };
  return {word(), word()};
}

std::shared_ptr<Link> Link::Begin(const std::shared_ptr<Kit>& kit, Role role, std::string uid,
                                  const RandomId& id, const Options& options,
                                  std::shared_ptr<void> slot, std::shared_ptr<LinkOwner> owner) {
  const std::shared_ptr<Link> link(
      new Link(kit, role, std::move(uid), id, options, std::move(slot), std::move(owner)));
  kit->Join(link, role, id);
  kit->Join(link);
  return link;
}

Link::Link(std::shared_ptr<Kit> kit, Role role, std::string uid, const RandomId& id,
           const Options& options, std::shared_ptr<void> slot, std::shared_ptr<LinkOwner> owner)
    : kit_(std::move(kit)),
      name_(role, std::move(uid), id),
      options_(options),
      owner_(std::move(owner)),
      slot_(std::move(slot)),
      pulse_(role, options.silence) {}

void Link::Close() {
  SessionStatus status;
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(isClosed_, true)) return;
    opener_ = nullptr;
    status = std::exchange(status_, kInvalidSession);
  }
  changed_.notify_all();
  kit_->Leave(*this);
  if (MayWait()) news_.Close();
  if (owner_) owner_->OnClose(*this);
  Channels::All channels;  // destroyed after the lock is released
  const std::lock_guard lock(mutex_);
  channels = channels_.TurnAllOff();
  slot_.reset();
  if (status == kConnected) TellOfEnd();
}

void Link::GiveWay() {
  {
    const std::lock_guard lock(mutex_);
    slot_.reset();
    if (status_ == kConnected) TellOfEnd();
  }
  End(kRemoteTimeout);
}

void Link::TellOfEnd() {
  if (way_.road() == Road::kNone) return;
  const int copies = way_.road() < Road::kRelay ? 3 : 5;
  for (int i = 0; i < copies; ++i) Send(way_.MakeClose());
}

Link::Info Link::info() const {
  const std::lock_guard lock(mutex_);
  Info info{.road = way_.road(),
            .address = way_.peer().address,
            .outside = way_.outside(),
            .sent = channels_.CountSent(),
            .received = channels_.CountReceived(),
            .version = way_.abilities().version,
            .protocol = way_.abilities().protocol,
            .router = way_.router(),
            .relayProtocol = way_.relay().protocol};
  // On the local network, both sides are behind the same router.
  if (info.road == Road::kLan) info.router = kit_->outside().router();
  return info;
}

void Link::SetOpener(const Member& opener) {
  const std::lock_guard lock(mutex_);
  opener_ = &opener;
}

void Link::WakeOpener() const {
  const std::lock_guard lock(mutex_);
  if (opener_) kit_->WakeAt(*opener_, Clock::now());
}

void Link::SetOldPeer() {
  if (name_.isShort.exchange(true)) return;
  kit_->Join(shared_from_this(), role(), id().Short());
  if (isClosed()) kit_->Leave(*this);  // in case Close has run before AddSessionHandler
}

void Link::SetPeer(uint32_t version, uint8_t protocol, uint8_t router) {
  const std::lock_guard lock(mutex_);
  way_.SetPeer(version, protocol, router);
}

void Link::ExpectAnswer(Road road) {
  const std::lock_guard lock(mutex_);
  way_.ExpectAnswer(road, Clock::now());
}

bool Link::MakeRoom() {
  return !owner_ || status() != kInvalidSession || owner_->MakeRoom();
}

void Link::OpenDirectRoad(const Message& message, const Peer& from) {
  // A peer whose messages come from a private address is on the local network.
  const bool isNear = IsPrivate(from.address) && !options_.callsAllP2p;
  OpenRoad(isNear ? Road::kLan : Road::kP2p, message, from);
}

void Link::OpenRoad(Road road, const Message& message, const Peer& from) {
  if (!MakeRoom()) return;
  bool isOpening;
  std::function<void(Road)> onRoad;
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_ || way_.road() <= road) return;
    isOpening = status_ == kInvalidSession;
    if (!isOpening && status_ != kConnected) return;
    if (isOpening) {
      if (!slot_) slot_ = kit_->TakeSlot();
      if (!slot_) return;
      status_ = kConnected;
      const auto now = Clock::now();
      pulse_.Start(now);
      way_.Begin(road, message, now);
    }
    way_.Take(road, from);
    onRoad = onRoad_;
  }
  changed_.notify_all();
  if (onRoad) news_.Pass([&] { onRoad(road); });
  if (!isOpening) return;
  kit_->WakeAt(*this, Clock::now());
  WakeOpener();
  if (owner_) owner_->OnOpen(*this);
}

void Link::Refuse(int reason) {
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kInvalidSession || refusal_ != 0) return;
    refusal_ = reason;
  }
  WakeOpener();
}

int Link::refusal() const {
  const std::lock_guard lock(mutex_);
  return refusal_;
}

bool Link::Uses(const Carrier& carrier) const {
  const std::lock_guard lock(mutex_);
  return way_.peer().carrier.get() == &carrier;
}

bool Link::usesCarrier() const {
  const std::lock_guard lock(mutex_);
  return way_.peer().carrier != nullptr;
}

bool Link::UsesRelay(const sockaddr_in& relay, uint16_t id) const {
  const std::lock_guard lock(mutex_);
  return name_.relayId == id && IsSame(way_.relay().address, relay);
}

bool Link::isClosed() const {
  const std::lock_guard lock(mutex_);
  return isClosed_;
}

bool Link::SendToTcpRelay(const Message& message) const {
  const std::lock_guard lock(mutex_);
  return way_.road() == Road::kTcpRelay && Send(message);
}

SessionStatus Link::status() const {
  const std::lock_guard lock(mutex_);
  return status_;
}

const char* Link::mode() const {
  const std::lock_guard lock(mutex_);
  return way_.road() == Road::kLan ? "LAN" : way_.road() == Road::kP2p ? "P2P" : "RLY";
}

bool Link::HasOldDevice() const {
  const std::lock_guard lock(mutex_);
  return way_.abilities().IsOldDevice(way_.road());
}

milliseconds Link::RetransmitTime() const {
  const std::lock_guard lock(mutex_);
  return way_.RetransmitTime();
}

bool Link::MayTryPassword(const std::string& login) const {
  const std::lock_guard lock(mutex_);
  if (!owner_ || owner_->wrongPasswords().MayTry(way_.host(), login, Clock::now())) return true;
  LogLimit(way_.host(), "has tried too many passwords");
  return false;
}

bool Link::CheckPassword(const std::string& login, uint8_t channel,
                         const std::function<bool()>& ask) {
  std::unique_lock lock(mutex_);
  WrongPasswords* const wrong = owner_ ? &owner_->wrongPasswords() : nullptr;
  if (wrong && wrong->IsWrong(way_.host(), login, channel, Clock::now())) return false;
  lock.unlock();
  const bool isRight = ask();
  if (isRight) Prove();
  lock.lock();
  if (wrong && !isRight) wrong->Add(way_.host(), login, channel, Clock::now());
  return isRight;
}

int Link::silentSeconds() const {
  const std::lock_guard lock(mutex_);
  return pulse_.silentSeconds();
}

void Link::SetSilence(std::chrono::seconds silence) {
  const std::lock_guard lock(mutex_);
  pulse_.SetSilence(silence);
}

bool Link::ScrambleOnlyStarts(bool isOn) {
  const std::lock_guard lock(mutex_);
  return way_.ScrambleOnlyStarts(isOn);
}

int Link::ChannelOn(uint8_t channel, ChannelSink& sink) {
  if (channel < kChannels) {
    const std::lock_guard lock(mutex_);
    if (channels_.HasSink(channel)) return UIDL_ER_NO_FREE_CHANNEL;
    channels_.inbox(channel) = {};
  }
  if (const int error = TurnOn(channel); error != 0) return error;
  // The pointer doesn't own the sink. The sink's owner turns the channel off before destroying it.
  SetSink(channel, {std::shared_ptr<void>(), &sink});
  return 0;
}

int Link::TurnOn(uint8_t channel) {
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return status_;
  return channels_.TurnOn(channel);
}

int Link::TurnOnFreeChannel() {
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return status_;
  const int free = channels_.GetFree();
  if (free >= 0) channels_.TurnOn(static_cast<uint8_t>(free));
  return free;
}

bool Link::IsOn(uint8_t channel) const {
  const std::lock_guard lock(mutex_);
  return channels_.IsOn(channel);
}

void Link::SetSink(uint8_t channel, std::shared_ptr<ChannelSink> sink, bool wantsIdle) {
  const std::lock_guard lock(mutex_);  // released before the former sink is destroyed
  if (channel < kChannels) channels_.SwapSink(channel, sink, wantsIdle);
}

void Link::SetOnRoad(std::function<void(Road)> onRoad) {
  Road road;
  {
    const std::lock_guard lock(mutex_);
    onRoad_ = onRoad;
    road = way_.road();
  }
  if (onRoad && road != Road::kNone) news_.Pass([&] { onRoad(road); });
}

void Link::SetOnEnd(std::function<void(SessionStatus)> onEnd) {
  const std::lock_guard lock(mutex_);
  onEnd_.swap(onEnd);
}

void Link::ChannelOff(uint8_t channel) {
  if (channel >= kChannels) return;
  Channels::Channel off;  // destroyed after the lock is released
  std::unique_lock lock(mutex_);
  off = channels_.TurnOff(channel);
  changed_.notify_all();
  const ChannelSink* called = channels_.called(channel);
  if (!called || kit_->IsOwnThread()) return;
  changed_.wait(lock, [&] { return channels_.called(channel) != called; });
}

int Link::CheckWrite(uint8_t channel) const {
  if (status_ != kConnected) return status_;
  if (!channels_.IsOn(channel)) return UIDL_ER_CHANNEL_OFF;
  return way_.road() == Road::kNone ? static_cast<int>(UIDL_ER_NO_PATH) : 0;
}

int Link::Write(uint8_t channel, std::span<const uint8_t> data) {
  if (data.size() > kLongestMessage) return UIDL_ER_INVALID_ARGUMENT;
  std::unique_lock lock(mutex_);
  if (const int error = CheckWrite(channel); error != 0) return error;
  const Message message = way_.MakeData(channel, channels_.NextSequence(channel), data);
  const Peer to = way_.peer();
  lock.unlock();
  return kit_->Send(message, to) ? static_cast<int>(data.size()) : 0;
}

int Link::WriteAll(uint8_t channel, std::span<const std::span<const uint8_t>> messages) {
  std::unique_lock lock(mutex_);
  if (const int error = CheckWrite(channel); error != 0) return error;
  std::vector<Message> made;
  made.reserve(messages.size());
  for (const auto& data : messages) {
    if (data.size() > kLongestMessage) return UIDL_ER_INVALID_ARGUMENT;
    made.push_back(way_.MakeData(channel, channels_.NextSequence(channel), data));
  }
  const Peer to = way_.peer();
  lock.unlock();
  kit_->Send(made, to);
  return 0;
}

int Link::Read(uint8_t channel, std::span<uint8_t> room, milliseconds timeout,
               Inbox::Letter& letter) {
  const auto deadline = Clock::now() + timeout;
  std::unique_lock lock(mutex_);
  if (status_ != kConnected) return status_;
  for (;;) {
    if (!channels_.IsOn(channel)) {
      return isClosed_ ? UIDL_ER_INVALID_SESSION : UIDL_ER_CHANNEL_OFF;
    }
    if (auto next = channels_.inbox(channel).Take()) {
      letter = std::move(*next);
      const size_t length = std::min(room.size(), letter.data.size());
      std::copy_n(letter.data.begin(), length, room.begin());
      if (length > 0) return static_cast<int>(length);
      continue;
    }
    if (timeout == milliseconds(0)) return 0;
    if (status_ != kConnected) return status_;
    if (Clock::now() >= deadline) return UIDL_ER_TIMED_OUT;
    changed_.wait_until(lock, deadline);
  }
}

int Link::CheckReliable() const {
  return status_ != kConnected ? status_ : way_.ReliableError();
}

int Link::WriteReliable(uint8_t channel, std::span<const uint8_t> message) {
  if (message.size() > ReliableQueue::kLongestMessage) return UIDL_ER_RELIABLE_TOO_LONG;
  {
    const std::lock_guard lock(mutex_);
    if (const int error = CheckReliable(); error != 0) return error;
    const int error = channels_.WriteReliable(channel, message, Clock::now());
    if (error != 0) return error;
  }
  kit_->WakeAt(*this, Clock::now());
  return 0;
}

int Link::DropReliable(uint8_t channel) {
  Clock::time_point due;
  {
    const std::lock_guard lock(mutex_);
    if (const int error = CheckReliable(); error != 0) {
      return error == UIDL_ER_RELAY_NOT_RELIABLE ? UIDL_ER_NOT_RELIABLE : error;
    }
    if (const int error = channels_.DropReliable(channel, Clock::now()); error != 0) return error;
    due = channels_.due();
  }
  kit_->WakeAt(*this, due);
  return 0;
}

bool Link::AreReliableSent(uint8_t channel) const {
  const std::lock_guard lock(mutex_);
  return channels_.AreReliableSent(channel);
}

void Link::OnMessage(const Message& message, const Peer& from) {
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_ || status_ < kInvalidSession || !way_.IsFromOtherEnd(message, from)) return;
  }
  switch (message.command()) {
    case MSG_RLY_SESSION_START:
      return OnRelayStart(message, from);
    case MSG_KNOCK:
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
      OnKnock(*this, message, from);
      if (message.command() == MSG_KNOCK_RR) OnAlive(message, from);
      return;
    case MSG_DATA_FROM_CLIENT:
    case MSG_DATA_FROM_DEVICE:
    case MSG_RLY_DATA_IN1:
    case MSG_RLY_DATA_IN2:
      hasSentData_ = true;
      OnAlive(message, from);
      return message.flags() & Message::kIsReliable ? OnReliable(message) : OnData(message);
    case MSG_CLOSE_FROM_CLIENT:
    case MSG_CLOSE_FROM_DEVICE:
    case MSG_RLY_CLOSE_IN1:
    case MSG_RLY_CLOSE_IN2:
      return End(kClosedByRemote);
    default:
      return OnAlive(message, from);
  }
}

void Link::OnRelayStart(const Message& message, const Peer& from) {
  const bool isClient = role() == Role::kClient;
  const bool isRepeated = status() == kConnected;
  if (message.SessionId() && (isClient || isRepeated)) {
    Message answer(MSG_RLY_SESSION_START_R, isClient ? kToServer : kFromDeviceToServer, 44);
    answer.Set16(12, message.Number16(36));
    answer.Set(16, uid());
    answer.Set(36, id());
    kit_->Send(answer, from);
  }
  if (isRepeated) return;
  const bool isKnown = owner_ && owner_->IsServer(from);
  {
    const std::lock_guard lock(mutex_);
    way_.OnRelayStart(message, from, isKnown);
  }
  OpenRoad(from.carrier ? Road::kTcpRelay : Road::kRelay, message, from);
}

void Link::OnAlive(const Message& message, const Peer& from) {
  if (!Way::IsRelayed(message)) OpenDirectRoad(message, from);
  const std::lock_guard lock(mutex_);
  pulse_.OnHeard();
  way_.Follow(message, from);
}

void Link::OnData(const Message& message) {
  const auto data = Way::ReadData(message);
  const uint8_t channel = message.channel();
  if (!data || channel >= kChannels) return;
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return;
    const auto to = channels_.Receive(channel, *data, message.Number16(6), Clock::now());
    if (to == Channels::Receiver::kReader) changed_.notify_all();
    if (to != Channels::Receiver::kSink) return;
  }
  CallSink(channel, [&](ChannelSink& sink) { sink.OnMessage(*data); });
  const std::lock_guard lock(mutex_);
  if (channels_.nextIdle() != Clock::time_point::max()) {
    kit_->WakeAt(*this, channels_.nextIdle());
  }
}

void Link::OnReliable(const Message& message) {
  const auto reliable = Way::ReadReliable(message);
  const std::lock_guard lock(mutex_);
  if (!reliable || status_ != kConnected) return;
  const auto answer = channels_.ReceiveReliable(*reliable);
  if (!answer) return;
  Send(way_.MakeReliable(*answer));
  changed_.notify_all();
}

Clock::time_point Link::OnTime(Clock::time_point now) {
  auto beat = Pulse::Beat::kNone;
  std::vector<uint8_t> idle;
  Peer peer;
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return Clock::time_point::max();
    const bool hasRoad = way_.road() != Road::kNone;
    if (now >= pulse_.due()) beat = pulse_.Work(way_.road(), now);
    if (beat == Pulse::Beat::kAlive && hasRoad) Send(way_.MakeAlive());
    for (const auto& one : channels_.RepeatReliable(hasRoad, now)) Send(way_.MakeReliable(one));
    idle = channels_.TakeIdle(now);
    peer = way_.peer();
  }
  for (const uint8_t channel : idle) CallSink(channel, [](ChannelSink& sink) { sink.OnIdle(); });
  if (beat == Pulse::Beat::kKnock) Knock(*this, MSG_KNOCK_R, peer);
  if (beat == Pulse::Beat::kOver) End(kRemoteTimeout);
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return Clock::time_point::max();
  return std::min(pulse_.due(), channels_.due());
}

bool Link::Reaches(const std::string& uid) const {
  return role() == Role::kClient && name_.uid == uid && status() == kConnected;
}

// The peer's address may not be valid in a new network. The session has no route until the next
// message from the peer arrives.
void Link::OnNewSocket() {
  const std::lock_guard lock(mutex_);
  way_.Leave();
}

void Link::End(SessionStatus status) {
  std::function<void(SessionStatus)> onEnd;
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return;
    status_ = status;
    onEnd.swap(onEnd_);
  }
  changed_.notify_all();
  news_.Pass([&] {
    if (onEnd) onEnd(status);
    for (uint8_t channel = 0; channel < kChannels; ++channel) {
      CallSink(channel, [&](ChannelSink& sink) { sink.OnEnd(status); });
    }
  });
}

template <class Function>
void Link::CallSink(uint8_t channel, Function function) {
  std::shared_ptr<ChannelSink> sink;
  {
    const std::lock_guard lock(mutex_);
    sink = channels_.BeginCall(channel);
    if (!sink) return;
  }
  function(*sink);
  {
    const std::lock_guard lock(mutex_);
    channels_.EndCall();
  }
  changed_.notify_all();
}

}  // namespace uidl
