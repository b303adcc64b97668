#include "uidl/link/link.h"

#include <algorithm>
#include <utility>

#include "uidl.h"
#include "uidl/link/hole_punching.h"
#include "uidl/link/wrong_passwords.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr uint32_t kSubHeadSize = 12;  // of data: its own size and the random id

bool IsPrivate(const sockaddr_in& address) {
  const uint32_t ip = ntohl(address.sin_addr.s_addr);
  return ip >> 24 == 10 || ip >> 20 == 0xAC1 || ip >> 16 == 0xC0A8;
}

bool IsRelayed(const Message& message) {
  return message.command() >= MSG_RLY_DATA_IN1;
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
      role_(role),
      uid_(std::move(uid)),
      id_(id),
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
  if (owner_) owner_->OnClose(*this);
  Channels::All channels;  // end without the lock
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
  if (info_.road == Road::kNone) return;
  const int copies = info_.road < Road::kRelay ? 3 : 5;
  for (int i = 0; i < copies; ++i) kit_->Send(Make(kClose, 0), peer_);
}

Link::Info Link::info() const {
  const std::lock_guard lock(mutex_);
  Info info = info_;
  info.address = peer_.address;
  info.version = abilities_.version;
  info.protocol = abilities_.protocol;
  if (info.road == Road::kLan) info.router = kit_->outside().router();  // the ends share it
  info.sent = channels_.CountSent();
  info.received = channels_.CountReceived();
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
  if (hasOldPeer_.exchange(true)) return;
  kit_->Join(shared_from_this(), role_, id_.Short());
  if (isClosed()) kit_->Leave(*this);  // it may have left before
}

void Link::SetPeer(uint32_t version, uint8_t protocol, uint8_t router) {
  const std::lock_guard lock(mutex_);
  abilities_.version = version;
  if (protocol != 0) abilities_.protocol = protocol;
  info_.router = router;
}

void Link::ExpectAnswer(Road road) {
  const std::lock_guard lock(mutex_);
  (road == Road::kLan ? askedNearby_ : askedElsewhere_) = Clock::now();
}

void Link::OpenDirectRoad(const Message& message, const Peer& from) {
  // A peer whose messages come from a private address is on the local network.
  const bool isNear = IsPrivate(from.address) && !options_.callsAllP2p;
  OpenRoad(isNear ? Road::kLan : Road::kP2p, message, from);
}

void Link::OpenRoad(Road road, const Message& message, const Peer& from) {
  if (owner_ && status() == kInvalidSession) owner_->MakeRoom();
  bool isOpening;
  std::function<void(Road)> onRoad;
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_ || info_.road <= road) return;
    isOpening = status_ == kInvalidSession;
    if (!isOpening && status_ != kConnected) return;
    if (isOpening) {
      if (!slot_) slot_ = kit_->TakeSlot();
      if (!slot_) return;
      status_ = kConnected;
      const auto now = Clock::now();
      pulse_.Start(now);
      const auto asked = road == Road::kLan ? askedNearby_ : askedElsewhere_;
      if (asked != Clock::time_point()) {
        roundTrip_ = std::chrono::ceil<milliseconds>(now - asked);
      }
      if (abilities_.protocol == 0) abilities_.protocol = message.Byte(2);
      abilities_.readsPartlyScrambled = message.flags() & Message::kKnowsThat;
    }
    info_.road = road;
    peer_ = from;
    onRoad = onRoad_;
  }
  changed_.notify_all();
  if (onRoad) onRoad(road);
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
  return peer_.carrier.get() == &carrier;
}

bool Link::usesCarrier() const {
  const std::lock_guard lock(mutex_);
  return peer_.carrier != nullptr;
}

bool Link::UsesRelay(const sockaddr_in& relay, uint16_t id) const {
  const std::lock_guard lock(mutex_);
  return relayId_ == id && IsSame(relay_, relay);
}

bool Link::isClosed() const {
  const std::lock_guard lock(mutex_);
  return isClosed_;
}

bool Link::SendToTcpRelay(const Message& message) const {
  const std::lock_guard lock(mutex_);
  return info_.road == Road::kTcpRelay && kit_->Send(message, peer_);
}

SessionStatus Link::status() const {
  const std::lock_guard lock(mutex_);
  return status_;
}

const char* Link::mode() const {
  const std::lock_guard lock(mutex_);
  return info_.road == Road::kLan ? "LAN" : info_.road == Road::kP2p ? "P2P" : "RLY";
}

bool Link::HasOldDevice() const {
  const std::lock_guard lock(mutex_);
  return abilities_.IsOldDevice(info_.road);
}

milliseconds Link::RetransmitTime() const {
  const std::lock_guard lock(mutex_);
  if (roundTrip_ == milliseconds(0)) return roundTrip_;
  if (roundTrip_ > seconds(1)) return milliseconds(500);
  return milliseconds(10) + (roundTrip_ < milliseconds(3) ? milliseconds(0) : roundTrip_);
}

bool Link::MayTryPassword() const {
  const std::lock_guard lock(mutex_);
  return !owner_ || owner_->wrongPasswords().MayTry(host(), Clock::now());
}

void Link::OnWrongPassword() {
  const std::lock_guard lock(mutex_);
  if (owner_) owner_->wrongPasswords().Add(host(), Clock::now());
}

// Somebody who plays the relay can name any other.
sockaddr_in Link::host() const {
  return info_.road >= Road::kRelay && isRelayKnown_ ? info_.outside : peer_.address;
}

int Link::silentSeconds() const {
  const std::lock_guard lock(mutex_);
  return pulse_.silentSeconds();
}

void Link::SetSilence(seconds silence) {
  const std::lock_guard lock(mutex_);
  pulse_.SetSilence(silence);
}

bool Link::ScrambleOnlyStarts(bool isOn) {
  const std::lock_guard lock(mutex_);
  if (abilities_.readsPartlyScrambled) scramblesPartly_ = isOn;
  return abilities_.readsPartlyScrambled;
}

int Link::GetFreeChannel() {
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return status_;
  return channels_.GetFree();
}

int Link::ChannelOn(uint8_t channel, ChannelSink& sink) {
  if (channel < kChannels) {
    const std::lock_guard lock(mutex_);
    if (channels_.HasSink(channel)) return UIDL_ER_NO_FREE_CHANNEL;
    channels_.inbox(channel) = {};
  }
  if (const int error = TurnOn(channel); error != 0) return error;
  SetSink(channel, {std::shared_ptr<void>(), &sink});  // its owner turns the channel off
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
  const std::lock_guard lock(mutex_);  // the former one ends without it
  if (channel < kChannels) channels_.SwapSink(channel, sink, wantsIdle);
}

void Link::SetOnRoad(std::function<void(Road)> onRoad) {
  Road road;
  {
    const std::lock_guard lock(mutex_);
    onRoad_ = onRoad;
    road = info_.road;
  }
  if (onRoad && road != Road::kNone) onRoad(road);
}

void Link::SetOnEnd(std::function<void(SessionStatus)> onEnd) {
  const std::lock_guard lock(mutex_);
  onEnd_.swap(onEnd);
}

void Link::ChannelOff(uint8_t channel) {
  if (channel >= kChannels) return;
  Channels::Channel off;  // ends without the lock
  std::unique_lock lock(mutex_);
  off = channels_.TurnOff(channel);
  changed_.notify_all();
  if (!off.sink || kit_->IsOwnThread()) return;
  changed_.wait(lock, [&] { return !channels_.IsCalled(off.sink.get()); });
}

int Link::CheckWrite(uint8_t channel) const {
  if (status_ != kConnected) return status_;
  if (!channels_.IsOn(channel)) return UIDL_ER_CHANNEL_OFF;
  return info_.road == Road::kNone ? static_cast<int>(UIDL_ER_NO_PATH) : 0;
}

Message Link::MakeData(uint8_t channel, std::span<const uint8_t> data) {
  Message message = Make(kData, data.size());
  message.Set16(6, channels_.NextSequence(channel));
  message.SetByte(14, channel);
  message.Set(message.size() - data.size(),
              {reinterpret_cast<const char*>(data.data()), data.size()});
  return message;
}

int Link::Write(uint8_t channel, std::span<const uint8_t> data) {
  if (data.size() > kLongestMessage) return UIDL_ER_INVALID_ARGUMENT;
  std::unique_lock lock(mutex_);
  if (const int error = CheckWrite(channel); error != 0) return error;
  const Message message = MakeData(channel, data);
  const Peer to = peer_;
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
    made.push_back(MakeData(channel, data));
  }
  const Peer to = peer_;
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
  if (status_ != kConnected) return status_;
  if (info_.road == Road::kRelay || info_.road == Road::kTcpRelay) {
    return relayIsReliable_ ? 0 : UIDL_ER_RELAY_NOT_RELIABLE;
  }
  return abilities_.TakesReliable(info_.road, role_) ? 0 : UIDL_ER_NOT_RELIABLE;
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

// 12 u16 the relay's id or a short one. Data: 16 u32 12, 20 random id, 28 the data; the other
// messages: 16 random id. Older peers get neither, but the data at 16.
Message Link::Make(Kind kind, size_t size) const {
  constexpr struct {
    uint16_t command;
    Route route;
  } kForms[2][2] = {
      {{MSG_DATA_FROM_CLIENT, kToDevice}, {MSG_DATA_FROM_DEVICE, kToClient}},
      {{MSG_RLY_DATA_FROM_CLIENT, kToServer}, {MSG_RLY_DATA_FROM_DEVICE, kFromDeviceToServer}}};
  const bool isRelayed = info_.road >= Road::kRelay;
  const auto& form = kForms[isRelayed][role_ == Role::kDevice];
  const size_t idSize = hasOldPeer_ ? 0 : kind == kData ? kSubHeadSize : sizeof id_;
  Message message(static_cast<Command>(form.command + kind), form.route, kHeadSize + idSize + size);
  message.Set16(12, isRelayed ? relayId_.load() : id_.first);
  if (!hasOldPeer_) {
    message.SetByte(3, Message::kHasRandomId | message.flags());
    message.Set(kHeadSize + idSize - sizeof id_, id_);
  }
  if (idSize == kSubHeadSize) message.Set(kHeadSize, kSubHeadSize);
  if (kind == kData && scramblesPartly_) {
    message.SetByte(3, Message::kStartIsScrambled | message.flags());
  }
  return message;
}

// 16 u32 number, 20 u32 first id, 25 u8 1: it has come, 28 u32 second id, then the data. Older
// peers don't get the second id.
Message Link::MakeReliable(const ReliableMessage& reliable) {
  const auto& data = reliable.data;
  const bool isLong = abilities_.TakesReliableWithLongIds();
  const size_t head = isLong ? 16 : 12;
  const Message like = Make(kData, 0);
  Message message(like.command(), static_cast<Route>(like.Byte(10)),
                  kHeadSize + head + data.size());
  message.SetByte(3, (like.flags() & ~Message::kHasRandomId) | Message::kIsReliable |
                         (isLong ? Message::kHasRandomId : 0));
  message.Set16(6, reliable.sequence);
  message.Set16(12, like.Number16(12));
  message.SetByte(14, reliable.channel);
  message.Set(16, reliable.number);
  message.Set(20, id_.first);
  message.SetByte(25, reliable.acknowledges);
  if (isLong) message.Set(28, id_.second);
  message.Set(kHeadSize + head, {reinterpret_cast<const char*>(data.data()), data.size()});
  return message;
}

bool Link::Takes(const Message& message) const {
  const auto isNamed = [&] {
    const auto id = message.SessionId();
    if (id == RandomId{}) return hasOldPeer_.load();
    // Reliable messages of some peers that know long ids have a short one.
    const bool mayBeShort = hasOldPeer_ || message.flags() & Message::kIsReliable;
    return id ? *id == id_ || (mayBeShort && *id == id_.Short())
              : hasOldPeer_ && message.Text(16, kUidLength) == uid_;
  };
  // Knocks of older peers have 16 bits of the id, or none.
  const auto isForAnother = [&] {
    const uint16_t id = message.Number16(36);
    return !message.SessionId() && id != 0 && id != id_.Short().first;
  };
  switch (message.command()) {
    case MSG_DATA_FROM_CLIENT:
    case MSG_CLOSE_FROM_CLIENT:
    case MSG_ALIVE_FROM_CLIENT:
      return role_ == Role::kDevice && isNamed();
    case MSG_DATA_FROM_DEVICE:
    case MSG_CLOSE_FROM_DEVICE:
    case MSG_ALIVE_FROM_DEVICE:
      return role_ == Role::kClient && isNamed();
    case MSG_KNOCK:
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
      return isNamed() && !isForAnother();
    case MSG_RLY_SESSION_START:
      // A device has a new session for each client that an older relay brings.
      return isNamed() && (message.SessionId() || role_ == Role::kClient);
    case MSG_RLY_DATA_IN1:
    case MSG_RLY_DATA_IN2:
    case MSG_RLY_CLOSE_IN1:
    case MSG_RLY_CLOSE_IN2:
    case MSG_RLY_ALIVE_IN1:
    case MSG_RLY_ALIVE_IN2: {
      const auto id = message.SessionId();
      return id ? id == id_ : relayId_ != 0 && message.Number16(12) == relayId_;
    }
    default:
      return false;
  }
}

// Older peers don't say which session they mean, or as the relay knows it: then the sender counts.
// Others may name it by 16 bits, which are soon guessed: then its host does.
bool Link::IsFromOtherEnd(const Message& message, const Peer& from) const {
  const auto id = message.SessionId();
  if (IsRelayed(message)) return id || IsSame(from.address, relay_);
  if (id == RandomId{}) return IsSame(from.address, peer_.address);
  const bool isGuessable = id && *id != id_ && !hasOldPeer_;
  return !isGuessable || from.address.sin_addr.s_addr == peer_.address.sin_addr.s_addr;
}

void Link::OnMessage(const Message& message, const Peer& from) {
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_ || status_ < kInvalidSession || !IsFromOtherEnd(message, from)) return;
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

// 36 u16 the relay's id of the session, 72 random id; of each side, 4 bytes apart, the client's
// first: 80 u32 version, 88 u8 protocol version, 96 u8 router; 40 and 56 their addresses
void Link::OnRelayStart(const Message& message, const Peer& from) {
  const bool isClient = role_ == Role::kClient;
  const bool isRepeated = status() == kConnected;
  if (message.SessionId() && (isClient || isRepeated)) {
    Message answer(MSG_RLY_SESSION_START_R, isClient ? kToServer : kFromDeviceToServer, 44);
    answer.Set16(12, message.Number16(36));
    answer.Set(16, uid_);
    answer.Set(36, id_);
    kit_->Send(answer, from);
  }
  if (isRepeated) return;
  constexpr uint8_t kReliableProtocol = 10;
  relayId_ = message.Number16(36);
  const bool isRelayKnown = owner_ && owner_->IsServer(from);
  {
    const std::lock_guard lock(mutex_);
    const size_t other = isClient ? 4 : 0;
    if (message.SessionId()) {
      abilities_.version = message.Number(80 + other);
      abilities_.protocol = message.Byte(88 + other);
      info_.router = message.Byte(96 + other);
    }
    info_.outside = message.Address(isClient ? 56 : 40);
    info_.relayProtocol = message.Byte(2);
    relay_ = from.address;
    isRelayKnown_ = isRelayKnown;
    relayIsReliable_ = message.SessionId() || info_.relayProtocol >= kReliableProtocol;
  }
  OpenRoad(from.carrier ? Road::kTcpRelay : Road::kRelay, message, from);
}

void Link::OnAlive(const Message& message, const Peer& from) {
  const bool isDirect = !IsRelayed(message);
  if (isDirect) OpenDirectRoad(message, from);
  const std::lock_guard lock(mutex_);
  pulse_.OnHeard();
  // A router may have changed it. Answers to knocks come from any of the other end's ports, though.
  // Which of this side's ports is used stays as it is: the other end follows, and both would for ever
  // change places.
  if (isDirect && info_.road == Road::kP2p && message.command() != MSG_KNOCK_RR) {
    peer_.address = from.address;
  }
}

void Link::OnData(const Message& message) {
  const size_t subHead = message.flags() & Message::kHasRandomId ? message.Number(16) : 0;
  if (subHead > message.size() - kHeadSize) return;
  const auto data = message.From(kHeadSize + subHead);
  const uint8_t channel = message.channel();
  if (channel >= kChannels) return;
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return;
    const auto to = channels_.Receive(channel, data, message.Number16(6), Clock::now());
    if (to == Channels::Receiver::kReader) changed_.notify_all();
    if (to != Channels::Receiver::kSink) return;
  }
  CallSink(channel, [&](ChannelSink& sink) { sink.OnMessage(data); });
  const std::lock_guard lock(mutex_);
  if (channels_.nextIdle() != Clock::time_point::max()) {
    kit_->WakeAt(*this, channels_.nextIdle());
  }
}

void Link::OnReliable(const Message& message) {
  const uint8_t acknowledges = message.Byte(25);
  const std::lock_guard lock(mutex_);
  if (acknowledges > 1 || status_ != kConnected) return;
  const auto answer = channels_.ReceiveReliable(
      {message.channel(), message.Number16(6), message.Number(16),
       message.From(message.flags() & Message::kHasRandomId ? 32 : 28), acknowledges == 1});
  if (!answer) return;
  kit_->Send(MakeReliable(*answer), peer_);
  changed_.notify_all();
}

Clock::time_point Link::OnTime(Clock::time_point now) {
  auto beat = Pulse::Beat::kNone;
  std::vector<uint8_t> idle;
  Peer peer;
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return Clock::time_point::max();
    const bool hasRoad = info_.road != Road::kNone;
    if (now >= pulse_.due()) beat = pulse_.Work(info_.road, now);
    if (beat == Pulse::Beat::kAlive && hasRoad) kit_->Send(Make(kAlive, 0), peer_);
    for (const auto& one : channels_.RepeatReliable(hasRoad, now))
      kit_->Send(MakeReliable(one), peer_);
    idle = channels_.TakeIdle(now);
    peer = peer_;
  }
  for (const uint8_t channel : idle) CallSink(channel, [](ChannelSink& sink) { sink.OnIdle(); });
  if (beat == Pulse::Beat::kKnock) Knock(*this, MSG_KNOCK_R, peer);
  if (beat == Pulse::Beat::kOver) End(kRemoteTimeout);
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return Clock::time_point::max();
  return std::min(pulse_.due(), channels_.due());
}

bool Link::Reaches(const std::string& uid) const {
  return role_ == Role::kClient && uid_ == uid && status() == kConnected;
}

// The old addresses say nothing any more. Whatever the other end sends shows a new road.
void Link::OnNewSocket() {
  const std::lock_guard lock(mutex_);
  info_.road = Road::kNone;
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
  if (onEnd) onEnd(status);
  for (uint8_t channel = 0; channel < kChannels; ++channel) {
    CallSink(channel, [&](ChannelSink& sink) { sink.OnEnd(status); });
  }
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
