#include "uidl/link.h"

#include <algorithm>
#include <utility>

#include "base/settings.h"
#include "uidl/error_codes.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr milliseconds kTick{500};
constexpr seconds kKnockTime{5};  // how long a device that stays silent is knocked at
constexpr int kMostSilentSeconds = 15;
constexpr int kFewSilentSeconds = 4;  // until then, every other second is enough
constexpr milliseconds kLook{50};     // how soon a stop is noticed

// What a search asks the device for.
enum SearchKey : uint32_t { kAskForSession = 1, kConfirmSession = 2, kHasNoFreeSession = 3 };

constexpr uint8_t kRefuses = 2;  // flag of an answer

// A device whose messages come from a private address is on the local network.
Road RoadFrom(const sockaddr_in& address) {
  const uint32_t ip = ntohl(address.sin_addr.s_addr);
  const bool isPrivate = ip >> 24 == 10 || ip >> 20 == 0xAC1 || ip >> 16 == 0xC0A8;
  return isPrivate ? Road::kLan : Road::kP2p;
}

// The device's addresses in MSG_P2P_PUNCH_TO: 36 outside, 52 four at home; 132 eight more outside,
// in the longest form.
std::vector<sockaddr_in> ReadAddresses(const Message& punch, size_t at, int count) {
  std::vector<sockaddr_in> addresses;
  for (; count > 0; --count, at += kAddressSize) {
    if (punch.Address(at).sin_port != 0) addresses.push_back(punch.Address(at));
  }
  return addresses;
}

std::vector<sockaddr_in> HomeAddresses(const Message& punch) {
  return ReadAddresses(punch, 52, 4);
}

std::vector<sockaddr_in> OutsideAddresses(const Message& punch) {
  constexpr size_t kLongestForm = 308;
  constexpr size_t kMost = 8;
  std::vector<sockaddr_in> addresses = ReadAddresses(punch, 36, 1);
  if (punch.size() < kLongestForm) return addresses;
  for (const sockaddr_in& one : ReadAddresses(punch, 132, 8)) {
    const auto isIt = [&](const sockaddr_in& other) { return IsSame(one, other); };
    if (std::ranges::none_of(addresses, isIt) && addresses.size() < kMost) addresses.push_back(one);
  }
  return addresses;
}

RandomId NewId() {
  const auto word = [] { return uint32_t(base::RandomNumber()) << 1 | 1; };
  return {word(), word()};
}

}  // namespace

Link::Link(std::shared_ptr<Kit> kit, std::string uid)
    : kit_(std::move(kit)), uid_(std::move(uid)), id_(NewId()) {
  kit_->Join(*this);
}

Link::~Link() {
  kit_->Leave(*this);
  if (status_ != kConnected) return;
  const int copies = road_ == Road::kRelay ? 5 : 3;
  for (int i = 0; i < copies; ++i) peer_.Send(Make(MSG_CLOSE_FROM_CLIENT));
}

void Link::SearchLan() {
  const Message search = MakeSearch(kAskForSession);
  std::vector<sockaddr_in> homes;
  {
    const std::lock_guard lock(mutex_);
    searched_ = Clock::now();
    if (punch_) homes = HomeAddresses(*punch_);
  }
  kit_->Broadcast(search);
  for (sockaddr_in& home : homes) {
    home.sin_port = htons(base::settings().uidlSearchPort);
    kit_->Send(search, home);
  }
}

void Link::ExpectRelay() {
  const std::lock_guard lock(mutex_);
  knocked_ = Clock::now();
}

void Link::SetDevice(uint32_t version, bool isOld) {
  const std::lock_guard lock(mutex_);
  deviceVersion_ = version;
  isOld_ = isOld;
}

bool Link::WaitForRoad(Clock::time_point deadline, const std::atomic<bool>& stop) {
  std::unique_lock lock(mutex_);
  const auto isDecided = [&] { return status_ != kInvalidSession || isRefused_; };
  while (!isDecided() && !stop && Clock::now() < deadline) {
    changed_.wait_until(lock, std::min(deadline, Clock::now() + kLook));
  }
  return isDecided();
}

bool Link::isRefused() const {
  const std::lock_guard lock(mutex_);
  return isRefused_;
}

Road Link::road() const {
  const std::lock_guard lock(mutex_);
  return road_;
}

bool Link::Uses(const Carrier& carrier) const {
  const std::lock_guard lock(mutex_);
  return peer_.carrier == &carrier;
}

bool Link::isPunched() const {
  const std::lock_guard lock(mutex_);
  return punch_.has_value();
}

std::vector<sockaddr_in> Link::DeviceAddresses() const {
  const std::lock_guard lock(mutex_);
  return punch_ ? OutsideAddresses(*punch_) : std::vector<sockaddr_in>{};
}

// 16 uid, 36 the road's address, 54 u8 kind of road, 60 u32 the device's version, 64 u32 version,
// 68 random id, 268 the device's addresses at home, 332 those outside, 492 what the servers add
void Link::Describe(Message& result) const {
  const std::lock_guard lock(mutex_);
  const uint8_t kinds[] = {2, 0, 1, 0xFF};
  result.Set(16, uid_);
  if (road_ != Road::kNone) {
    result.Set(36, peer_.address);
    result.SetByte(37, 0);  // this one has no family
  }
  result.SetByte(54, kinds[static_cast<int>(road_)]);
  result.Set(60, deviceVersion_);
  result.Set(64, kKitVersion);
  result.Set(68, id_);
  if (!punch_) return;
  result.Set(268, HomeAddresses(*punch_));
  result.Set(332, OutsideAddresses(*punch_));
  for (size_t i = 0; i < 32; ++i) result.SetByte(492 + i, punch_->Byte(260 + i));
}

SessionStatus Link::status() const {
  const std::lock_guard lock(mutex_);
  return status_;
}

const char* Link::mode() const {
  const std::lock_guard lock(mutex_);
  return road_ == Road::kLan ? "LAN" : road_ == Road::kP2p ? "P2P" : "RLY";
}

bool Link::HasOldDevice() const {
  constexpr uint32_t kNewerVersion = 0x010D0500;
  constexpr uint8_t kNewerProtocol = 9;
  const std::lock_guard lock(mutex_);
  return road_ == Road::kRelay ? deviceVersion_ < kNewerVersion : deviceProtocol_ < kNewerProtocol;
}

milliseconds Link::RetransmitTime() const {
  const std::lock_guard lock(mutex_);
  if (roundTrip_ > seconds(1)) return milliseconds(500);
  return milliseconds(10) + (roundTrip_ < milliseconds(3) ? milliseconds(0) : roundTrip_);
}

int Link::GetFreeChannel() {
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return status_;
  const auto found = std::find(sinks_.begin() + 1, sinks_.end(), nullptr);
  return found == sinks_.end() ? kNoFreeChannel : static_cast<int>(found - sinks_.begin());
}

int Link::ChannelOn(uint8_t channel, ChannelSink& sink) {
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return status_;
  if (channel >= kChannels) return kChannelIsOff;
  if (sinks_[channel]) return kNoFreeChannel;
  sinks_[channel] = &sink;
  return 0;
}

void Link::ChannelOff(uint8_t channel) {
  std::unique_lock lock(mutex_);
  if (channel >= kChannels || !sinks_[channel]) return;
  const ChannelSink* sink = std::exchange(sinks_[channel], nullptr);
  changed_.wait(lock, [&] { return called_ != sink; });
}

int Link::Write(uint8_t channel, std::span<const uint8_t> message) {
  if (message.size() > kLongestMessage) return kInvalidArgument;
  std::unique_lock lock(mutex_);
  if (status_ != kConnected) return status_;
  if (channel >= kChannels || (channel != 0 && !sinks_[channel])) return kChannelIsOff;
  Message packet = Make(MSG_DATA_FROM_CLIENT, message);
  packet.Set16(6, sequences_[channel]++);
  packet.SetByte(14, channel);
  const Peer to = peer_;
  lock.unlock();
  return to.Send(packet) ? static_cast<int>(message.size()) : 0;
}

// 12 u16 the relay's id or a short one. Data: 16 u32 12, 20 random id, 28 the data; the other
// messages: 16 random id. Older devices get neither, but the data at 16.
Message Link::Make(Command command, std::span<const uint8_t> data) const {
  constexpr int kRelayed = MSG_RLY_DATA_FROM_CLIENT - MSG_DATA_FROM_CLIENT;
  constexpr uint32_t kSubHeadSize = 12;
  const bool isRelayed = road_ == Road::kRelay;
  const size_t idSize = isOld_ ? 0 : command == MSG_DATA_FROM_CLIENT ? kSubHeadSize : sizeof id_;
  Message message(static_cast<Command>(command + (isRelayed ? kRelayed : 0)),
                  isRelayed ? kToServer : kToDevice, kHeadSize + idSize + data.size());
  message.Set16(12, isRelayed ? relayId_ : id_.first);
  if (!isOld_) {
    message.SetByte(3, Message::kHasRandomId | message.flags());
    message.Set(kHeadSize + idSize - sizeof id_, id_);
  }
  if (idSize == kSubHeadSize) message.Set(kHeadSize, kSubHeadSize);
  message.Set(kHeadSize + idSize, {reinterpret_cast<const char*>(data.data()), data.size()});
  return message;
}

// 16 uid, 52 u32 version, 56 random id, 64 u32 key
Message Link::MakeSearch(uint32_t key) const {
  Message message(MSG_LAN_SEARCH, kToDevice, 68);
  message.Set(16, uid_);
  message.Set(52, kKitVersion);
  message.Set(56, id_);
  message.Set(64, key);
  return message;
}

// 16 uid, 36 random id; for older devices the short one
Message Link::MakeKnock(Command command) const {
  Message knock(command, kToPeer, isOld_ ? 40 : 44);
  knock.Set(16, uid_);
  if (isOld_) {
    knock.Set(36, id_.Short().first);
  } else {
    knock.Set(36, id_);
  }
  return knock;
}

void Link::SendKnock(Command command, const Peer& to, uint16_t sequence) {
  if (command != MSG_KNOCK_RR) {
    // Opens the way through this side's router.
    Message probe(MSG_PROBE, kToPeer, 40);
    probe.Set(16, uid_);
    probe.Set(36, id_.first);
    for (int i = 0; i < 2; ++i) to.Send(probe);
  }
  Message knock = MakeKnock(command);
  knock.Set16(6, sequence);
  to.Send(knock);
}

bool Link::Takes(const Message& message) const {
  const auto id = message.SessionId();
  if (id == id_) return true;
  switch (message.command()) {
    case MSG_LAN_SEARCH_R:
      return !id && message.Text(16, kUidLength) == uid_;
    case MSG_KNOCK:
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
    case MSG_P2P_PUNCH_TO:
    case MSG_RLY_SESSION_START:
      return isOld_ && !id && message.Text(16, kUidLength) == uid_;
    case MSG_RLY_DATA_IN1:
    case MSG_RLY_DATA_IN2:
    case MSG_RLY_CLOSE_IN1:
    case MSG_RLY_CLOSE_IN2:
    case MSG_RLY_ALIVE_IN1:
    case MSG_RLY_ALIVE_IN2:
      return isOld_ && !id && relayId_ != 0 && message.Number16(12) == relayId_;
    default:
      return isOld_ && id == id_.Short();
  }
}

void Link::OnMessage(const Message& message, const Peer& from) {
  if (status() < kInvalidSession) return;  // it has ended
  switch (message.command()) {
    case MSG_LAN_SEARCH_R:
      return OnSearchReply(message, from);
    case MSG_P2P_PUNCH_TO:
      return OnPunch(message);
    case MSG_RLY_SESSION_START:
      return OnRelayStart(message, from);
    case MSG_KNOCK:
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
      return OnKnock(message, from);
    case MSG_DATA_FROM_DEVICE:
    case MSG_RLY_DATA_IN1:
    case MSG_RLY_DATA_IN2: {
      OnAlive(message, from);
      const bool hasSubHead = message.flags() & Message::kHasRandomId;
      const size_t data = kHeadSize + (hasSubHead ? message.Number(16) : 0);
      if (message.flags() & Message::kIsReliable || data > message.size()) return;
      return CallSink(message.channel(), [&](auto& sink) { sink.OnMessage(message.From(data)); });
    }
    case MSG_ALIVE_FROM_DEVICE:
    case MSG_RLY_ALIVE_IN1:
    case MSG_RLY_ALIVE_IN2:
      return OnAlive(message, from);
    case MSG_CLOSE_FROM_DEVICE:
    case MSG_RLY_CLOSE_IN1:
    case MSG_RLY_CLOSE_IN2:
      return End(kClosedByRemote);
    default:
      return;
  }
}

// 16 uid, 184 u32 version, 188 random id, 196 u32 key
void Link::OnSearchReply(const Message& message, const Peer& from) {
  if (message.Text(16, kUidLength) != uid_) return;
  if (!message.SessionId()) return OnOldSearchReply(message, from);
  const uint32_t key = message.Number(196);
  const std::lock_guard lock(mutex_);
  if (key == kHasNoFreeSession || (key == kAskForSession && message.Byte(11) & kRefuses)) {
    isRefused_ = status_ == kInvalidSession;
    changed_.notify_all();
  } else if (key == kAskForSession) {
    // Also when it has been confirmed before: the device may not have heard that.
    from.Send(MakeSearch(kConfirmSession));
    if (deviceVersion_ == 0) deviceVersion_ = message.Number(184);
    OpenRoad(Road::kLan, message, from);
  }
}

// Older devices have to be knocked at, and told whom to knock at: 16 uid, 36 this side's address.
void Link::OnOldSearchReply(const Message& message, const Peer& from) {
  const std::lock_guard lock(mutex_);
  if (status_ != kInvalidSession) return;
  isOld_ = true;
  knocked_ = Clock::now();
  Message punch(MSG_P2P_PUNCH_TO, kToDevice, 52);
  punch.Set(16, uid_);
  punch.Set(36, message.Address(36));
  from.Send(punch);
  Message knock = MakeKnock(MSG_KNOCK);
  knock.SetByte(15, 1);
  from.Send(knock);
}

// The device is told this side's addresses at the same time, and knocks too.
void Link::OnPunch(const Message& message) {
  const bool isFirst = !isPunched();
  {
    const std::lock_guard lock(mutex_);
    if (road_ < Road::kRelay) return;
    punch_ = message;
    knocked_ = Clock::now();
    for (const sockaddr_in& outside : OutsideAddresses(message))
      SendKnock(MSG_KNOCK, {kit_.get(), outside});
    for (const sockaddr_in& home : HomeAddresses(message)) SendKnock(MSG_KNOCK, {kit_.get(), home});
  }
  if (isFirst) SearchLan();
}

// 36 u16 the relay's id of the session, 72 random id, 84 u32 the device's version, 92 u8 its
// protocol version
void Link::OnRelayStart(const Message& message, const Peer& from) {
  if (message.SessionId()) {
    Message answer(MSG_RLY_SESSION_START_R, kToServer, 44);
    answer.Set16(12, message.Number16(36));
    answer.Set(16, uid_);
    answer.Set(36, id_);
    from.Send(answer);
  }
  const std::lock_guard lock(mutex_);
  if (road_ != Road::kNone) return;
  relayId_ = message.Number16(36);
  if (!isOld_) {
    deviceVersion_ = message.Number(84);
    deviceProtocol_ = message.Byte(92);
  }
  OpenRoad(Road::kRelay, message, from);
}

// Knocks go back and forth until both sides know that they hear each other.
void Link::OnKnock(const Message& message, const Peer& from) {
  constexpr uint8_t kRefusingProtocol = 7;
  const std::lock_guard lock(mutex_);
  const bool isConnecting = status_ == kInvalidSession;
  if (isConnecting && message.Byte(2) >= kRefusingProtocol && message.Byte(11) & kRefuses) {
    isRefused_ = true;
    changed_.notify_all();
    return;
  }
  if (message.command() == MSG_KNOCK) {
    SendKnock(MSG_KNOCK_R, from);
  } else if (message.command() == MSG_KNOCK_R) {
    SendKnock(MSG_KNOCK_RR, from, message.Number16(6));
    if (isConnecting) OpenRoad(RoadFrom(from.address), message, from);
  } else {
    OpenRoad(RoadFrom(from.address), message, from);
    isHeard_ = true;
  }
}

void Link::OpenRoad(Road road, const Message& message, const Peer& from) {
  if (road_ <= road || (status_ != kInvalidSession && status_ != kConnected)) return;
  if (status_ == kInvalidSession) {
    status_ = kConnected;
    opened_ = Clock::now();
    const auto asked = road == Road::kLan ? searched_ : knocked_;
    roundTrip_ = std::chrono::duration_cast<milliseconds>(opened_ - asked);
    if (deviceProtocol_ == 0) deviceProtocol_ = message.Byte(2);
  }
  road_ = road;
  peer_ = from;
  changed_.notify_all();
}

void Link::OnAlive(const Message& message, const Peer& from) {
  const bool isDirect = message.command() < MSG_RLY_DATA_IN1;
  const std::lock_guard lock(mutex_);
  silentSeconds_ = 0;
  isHeard_ = true;
  if (isDirect) OpenRoad(RoadFrom(from.address), message, from);
  if (isDirect && road_ == Road::kP2p) peer_ = from;  // a router may have changed it
}

Clock::time_point Link::OnTime(Clock::time_point now) {
  if (now < nextTick_) return nextTick_;
  nextTick_ = now + kTick;
  if (CheckLife(now)) return nextTick_;
  End(kRemoteTimeout);
  return Clock::time_point::max();
}

// Lets the device know that this side is there. False once the device is gone.
bool Link::CheckLife(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  if (status_ != kConnected) return true;
  if (!isHeard_ && road_ != Road::kRelay && now - opened_ < kKnockTime) {
    SendKnock(MSG_KNOCK_R, peer_);
  }
  if (++ticks_ % 2 != 0) return true;
  if (silentSeconds_ > kMostSilentSeconds) return false;
  if (!KeepsSilentDevices()) ++silentSeconds_;
  if (ticks_ % 4 == 0 || silentSeconds_ > kFewSilentSeconds) {
    peer_.Send(Make(MSG_ALIVE_FROM_CLIENT));
  }
  return true;
}

void Link::End(SessionStatus status) {
  {
    const std::lock_guard lock(mutex_);
    if (status_ != kConnected) return;
    status_ = status;
  }
  for (uint8_t channel = 0; channel < kChannels; ++channel) {
    CallSink(channel, [&](auto& sink) { sink.OnEnd(status); });
  }
}

template <class Function>
void Link::CallSink(uint8_t channel, Function function) {
  ChannelSink* sink;
  {
    const std::lock_guard lock(mutex_);
    if (channel >= kChannels || !sinks_[channel]) return;
    sink = called_ = sinks_[channel];
  }
  function(*sink);
  {
    const std::lock_guard lock(mutex_);
    called_ = nullptr;
  }
  changed_.notify_all();
}

}  // namespace uidl
