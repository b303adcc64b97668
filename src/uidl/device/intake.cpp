#include "uidl/device/intake.h"

#include <algorithm>
#include <utility>

#include "uidl/device/login.h"
#include "uidl/link/hole_punching.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr int kMostHalfOpen = 128;
constexpr seconds kHalfOpenTime{60};
constexpr seconds kClosedTime{20};  // how long the id of a closed session is refused
constexpr milliseconds kAnswerPeriod{100};
constexpr seconds kAnswerTime{1};  // how long a client is told that it can have a session
constexpr size_t kNameLength = 129;

bool IsHalfOpen(const Link& link) {
  return link.status() == kInvalidSession;
}

}  // namespace

Intake::Intake(std::shared_ptr<Kit> kit, Options options)
    : kit_(std::move(kit)),
      options_(std::move(options)),
      drawnNumber_(base::RandomNumber() % 15 + 1),
      name_(options_.name) {
  kit_->ListenForSearches();
}

void Intake::SetName(std::string name) {
  const std::lock_guard lock(mutex_);
  name_ = std::move(name);
}

std::string Intake::name() const {
  const std::lock_guard lock(mutex_);
  return name_.substr(0, kNameLength);
}

void Intake::SetLogin(const std::shared_ptr<const Login>& login) {
  const std::lock_guard lock(mutex_);
  login_ = login;
}

bool Intake::IsServer(const Peer& peer) const {
  std::shared_ptr<const Login> login;
  {
    const std::lock_guard lock(mutex_);
    login = login_.lock();
  }
  return login && login->IsServer(peer);
}

void Intake::End() {
  std::vector<Entry> entries;
  {
    const std::lock_guard lock(mutex_);
    hasEnded_ = true;
    entries = entries_;
  }
  opened_.notify_all();
  for (const Entry& entry : entries) {
    if (!entry.isHandedOut) entry.link->Close();
  }
}

std::shared_ptr<Link> Intake::Accept() {
  const std::lock_guard lock(mutex_);
  return TakeNext();
}

std::shared_ptr<Link> Intake::Accept(Clock::time_point deadline, const std::atomic<bool>& stop) {
  std::unique_lock lock(mutex_);
  std::shared_ptr<Link> next;
  opened_.wait_until(lock, deadline, [&] { return (next = TakeNext()) || stop || hasEnded_; });
  return next;
}

void Intake::Wake() {
  const std::lock_guard lock(mutex_);
  opened_.notify_all();
}

std::shared_ptr<Link> Intake::TakeNext() {
  const auto waits = [](const Entry& entry) {
    return !entry.isHandedOut && !IsHalfOpen(*entry.link);
  };
  const auto next = std::ranges::find_if(entries_, waits);
  if (next == entries_.end()) return nullptr;
  next->isHandedOut = true;
  return {next->link.get(), [link = next->link](Link*) { link->Close(); }};
}

size_t Intake::waiting() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::count_if(
      entries_, [](const Entry& entry) { return !entry.isHandedOut && !IsHalfOpen(*entry.link); });
}

size_t Intake::connecting() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::count_if(entries_,
                               [](const Entry& entry) { return IsHalfOpen(*entry.link); });
}

void Intake::ExpectOldClients() {
  const std::lock_guard lock(mutex_);
  expectsOldClients_ = Clock::now() + kHalfOpenTime;
}

bool Intake::HasClosed(const RandomId& id) {
  const std::lock_guard lock(mutex_);
  return WasClosed(id);
}

std::vector<RandomId> Intake::closedIds() const {
  const std::lock_guard lock(mutex_);
  std::vector<RandomId> ids;
  for (const auto& [id, time] : closed_) ids.push_back(id);
  return ids;
}

std::shared_ptr<Link> Intake::TakeIn(const RandomId& id, bool isAnnounced) {
  std::shared_ptr<Link> link;
  std::shared_ptr<Link> forgotten;
  {
    const std::lock_guard lock(mutex_);
    if (hasEnded_ || WasClosed(id)) return nullptr;
    Entry* entry = Find(id);
    if (!entry) {
      forgotten = TakeOutHalfOpen();
      link = Link::Begin(kit_, Role::kDevice, options_.uid, id, options_.sessions, nullptr,
                         shared_from_this());
      entry = &entries_.emplace_back(Entry{.link = link, .start = Clock::now()});
      kit_->WakeAt(*this, entry->start + kHalfOpenTime);
    }
    if (isAnnounced) entry->isAnnounced = true;
    link = entry->link;
  }
  if (forgotten) forgotten->Close();
  return link;
}

// If there are too many half-open sessions, removes the oldest and returns it. Sessions that
// only a client's search has created are removed first, since a real client confirms its
// session within a round trip.
std::shared_ptr<Link> Intake::TakeOutHalfOpen() {
  const auto isHalfOpen = [](const Entry& entry) { return IsHalfOpen(*entry.link); };
  if (std::ranges::count_if(entries_, isHalfOpen) < kMostHalfOpen) return nullptr;
  auto oldest = std::ranges::find_if(
      entries_, [&](const Entry& entry) { return isHalfOpen(entry) && !entry.isAnnounced; });
  if (oldest == entries_.end()) oldest = std::ranges::find_if(entries_, isHalfOpen);
  std::shared_ptr<Link> link = std::move(oldest->link);
  entries_.erase(oldest);
  return link;
}

bool Intake::MakeRoom() {
  if (kit_->HasFreeSlot()) return true;
  std::unique_lock lock(mutex_);
  const auto found = std::ranges::find_if(entries_, [](const Entry& entry) {
    return entry.link->status() == kConnected && !entry.link->isProven();
  });
  if (found == entries_.end()) return false;
  const Entry oldest = *found;
  if (!oldest.isHandedOut) entries_.erase(found);
  lock.unlock();
  LogLimit(oldest.link->address(), "makes room for others");
  oldest.link->GiveWay();
  if (!oldest.isHandedOut) oldest.link->Close();
  return kit_->HasFreeSlot();
}

Intake::Entry* Intake::Find(const RandomId& id) {
  const auto isIt = [&](const Entry& entry) { return entry.link->id() == id; };
  const auto found = std::ranges::find_if(entries_, isIt);
  return found == entries_.end() ? nullptr : &*found;
}

bool Intake::WasClosed(const RandomId& id) {
  const auto now = Clock::now();
  std::erase_if(closed_, [&](const auto& one) { return now - one.second >= kClosedTime; });
  return closed_.contains(id);
}

void Intake::OnOpen(Link&) {
  const std::lock_guard lock(mutex_);
  opened_.notify_all();
}

void Intake::OnClose(Link& link) {
  std::shared_ptr<Link> gone;  // destroyed after the lock is released
  const std::lock_guard lock(mutex_);
  const auto isIt = [&](const Entry& entry) { return entry.link.get() == &link; };
  const auto found = std::ranges::find_if(entries_, isIt);
  if (found == entries_.end()) return;  // the session was evicted; its client may try again
  closed_[link.id()] = Clock::now();
  gone = std::move(found->link);
  entries_.erase(found);
}

bool Intake::Takes(const Message& message) const {
  switch (message.command()) {
    case MSG_LAN_SEARCH:
    case MSG_LAN_SEARCH2:
    case MSG_QUERY_CAPABILITY:
      return true;
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
    case MSG_RLY_SESSION_START:
      return !message.SessionId() && message.Text(16, kUidLength) == options_.uid;
    default:
      return false;
  }
}

void Intake::OnMessage(const Message& message, const Peer& from) {
  switch (message.command()) {
    case MSG_LAN_SEARCH2:
      // This search is only for devices whose random number is the one in the
      // message (u32 at offset 68).
      if (message.size() < 88 || message.Number(68) != drawnNumber_) return;
      [[fallthrough]];
    case MSG_LAN_SEARCH:
      return OnSearch(message, from);
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
      return OnOldKnock(message, from);
    case MSG_RLY_SESSION_START:
      return OnOldRelayStart(message, from);
    default:
      return OnCapabilityQuery(message, from);
  }
}

// Handles a client's search on the local network. Fields of the message, by byte offset:
//   16  uid; ignored if the search is for all devices
//   52  u32 version of the client
//   56  random id of the session
//   64  u32 SearchKey: what the client wants
void Intake::OnSearch(const Message& message, const Peer& from) {
  constexpr size_t kShortest = 68;
  const bool isOld = message.size() < kShortest;
  const auto key = isOld ? SearchKey::kWhoIsThere : static_cast<SearchKey>(message.Number(64));
  if (key != SearchKey::kWhoIsThere && message.Text(16, kUidLength) != options_.uid) return;
  if (key == SearchKey::kConfirmSession) return OnConfirmed(message, from);
  if (key > SearchKey::kSession) return;
  if (!kit_->MayAnswer(from.address, key == SearchKey::kSession)) return;
  if (isOld) return OnOldSearch(message, from);
  if (key == SearchKey::kSession) return Offer(message, from);
  SendTwice(MakeAnswer({}, key), from);
}

void Intake::OnConfirmed(const Message& message, const Peer& from) {
  std::shared_ptr<Link> link;
  {
    const std::lock_guard lock(mutex_);
    if (const Entry* entry = Find(message.Id(56))) link = entry->link;
  }
  if (!link) return;
  if (IsHalfOpen(*link)) link->SetPeer(message.Number(52), message.Byte(2), kUnknownRouter);
  link->OpenRoad(Road::kLan, message, from);
}

void Intake::Offer(const Message& search, const Peer& from) {
  const RandomId id = search.Id(56);
  if (HasClosed(id)) return;
  const std::shared_ptr<Link> link = TakeIn(id, false);
  if (!link || !link->MakeRoom()) {
    LogLimit(from.address, "finds no free session");
    return SendTwice(MakeAnswer(id, SearchKey::kHasNoFreeSession), from);
  }
  if (link->status() < kInvalidSession) return;  // the session has ended
  link->ExpectAnswer(Road::kLan);
  SendTwice(MakeAnswer(id, SearchKey::kSession), from);
  const std::lock_guard lock(mutex_);
  Entry* entry = Find(id);
  if (!entry) return;
  entry->searcher = from;
  entry->nextAnswer = Clock::now() + kAnswerPeriod;
  kit_->WakeAt(*this, entry->nextAnswer);
}

// Makes the answer to a search. Fields of the message, by byte offset:
//    16  uid of the device
//    52  name of the device
//   184  u32 version of the device
//   188  random id of the session
//   196  u32 SearchKey
Message Intake::MakeAnswer(const RandomId& id, SearchKey key) const {
  Message answer(MSG_LAN_SEARCH_R, kToClient, 200);
  answer.Set(16, options_.uid);
  answer.Set(52, name());
  answer.Set(184, kKitVersion);
  answer.Set(188, id);
  answer.Set(196, static_cast<uint32_t>(key));
  return answer;
}

// Answers the search of an older client. Fields of the answer, by byte offset:
//   16  uid of the device
//   36  address of the client
//   52  name of the device
void Intake::OnOldSearch(const Message&, const Peer& from) {
  Message answer(MSG_LAN_SEARCH_R, kToClient, 184);
  answer.Set(16, options_.uid);
  answer.Set(36, from.address);
  answer.Set(52, name());
  kit_->Send(answer, from);
}

// Sends a message twice. The second copy follows 10 to 60 ms later, when the
// network may be less busy.
void Intake::SendTwice(Message message, const Peer& to) {
  kit_->Send(message, to);
  const auto time = Clock::now() + milliseconds(10) * (1 + base::RandomNumber() % 6);
  {
    constexpr size_t kMostDelayed = 100;
    const std::lock_guard lock(mutex_);
    if (delayed_.size() >= kMostDelayed) return;
    delayed_.push_back({time, std::move(message), to});
  }
  kit_->WakeAt(*this, time);
}

// Answers a program on this machine that asks what the device can do. The query has the uid at
// offset 16. Fields of the answer, by byte offset:
//   16  uid of the device
//   44  i32: -1 if the query is for another device, 2 if the servers know this device, otherwise 1
//   48  seven capability bytes, each 0 or 1
void Intake::OnCapabilityQuery(const Message& message, const Peer& from) {
  constexpr uint8_t kOldProtocol = 5;
  if (message.Byte(2) <= kOldProtocol || !kit_->MayAnswer(from.address)) return;
  const bool isMeant = message.Text(16, kUidLength) == options_.uid;
  Message answer(MSG_QUERY_CAPABILITY_R, kToClient, 64);
  answer.Set(16, options_.uid);
  answer.Set(44, isMeant ? 1 + isKnown_ : -1);
  const auto abilities = kit_->knownDevices().Find(options_.uid).ids.abilities;
  for (size_t i = 0; i < abilities.size(); ++i) answer.SetByte(48 + i, abilities[i]);
  kit_->Send(answer, from);
}

// Handles a punch message of an older client. These clients identify a session by 16 bits, and only
// when they are about to open it.
void Intake::OnOldKnock(const Message& message, const Peer& from) {
  if (!kit_->MayAnswer(from.address)) return;
  const std::shared_ptr<Link> link = TakeIn({message.Number16(36), 0});
  if (!link) return;
  link->SetOldPeer();
  OnKnock(*link, message, from);
}

// Handles the start of a session over an older relay. Such a session has no id except the one that
// the relay gives it, a u16 at offset 36. The relay may repeat the message.
void Intake::OnOldRelayStart(const Message& message, const Peer& from) {
  {
    const auto isIt = [&](const Entry& entry) {
      return entry.link->UsesRelay(from.address, message.Number16(36));
    };
    const std::lock_guard lock(mutex_);
    if (Clock::now() >= expectsOldClients_ || std::ranges::any_of(entries_, isIt)) return;
  }
  const std::shared_ptr<Link> link = TakeIn(Link::NewId().Short());
  if (!link) return;
  link->SetOldPeer();
  link->OnRelayStart(message, from);
}

Clock::time_point Intake::OnTime(Clock::time_point now) {
  std::vector<Delayed> due;
  std::vector<std::pair<RandomId, Peer>> searchers;
  std::vector<std::shared_ptr<Link>> forgotten;
  auto next = Clock::time_point::max();
  {
    const std::lock_guard lock(mutex_);
    for (Delayed& one : delayed_) {
      if (one.time <= now) due.push_back(one);
    }
    std::erase_if(delayed_, [&](const Delayed& one) { return one.time <= now; });
    for (const Delayed& one : delayed_) next = std::min(next, one.time);
    for (Entry& entry : entries_) {
      if (!IsHalfOpen(*entry.link)) continue;
      if (now >= entry.start + kHalfOpenTime) {
        forgotten.push_back(entry.link);
        continue;
      }
      next = std::min<Clock::time_point>(next, entry.start + kHalfOpenTime);
      if (!entry.searcher || now >= entry.start + kAnswerTime) continue;
      if (now >= entry.nextAnswer) {
        entry.nextAnswer = now + kAnswerPeriod;
        searchers.emplace_back(entry.link->id(), *entry.searcher);
      }
      next = std::min(next, entry.nextAnswer);
    }
  }
  for (const Delayed& one : due) kit_->Send(one.message, one.to);
  for (const auto& [id, peer] : searchers) {
    if (kit_->MayAnswer(peer.address, true)) kit_->Send(MakeAnswer(id, SearchKey::kSession), peer);
  }
  for (const auto& link : forgotten) link->Close();
  return next;
}

}  // namespace uidl
