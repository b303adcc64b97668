#include "uidl/device/session_acceptor.h"

#include <algorithm>
#include <utility>

#include "uidl/device/login.h"
#include "uidl/link/hole_punching.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr int kMaxHalfOpen = 128;
constexpr seconds kHalfOpenTimeout{60};
constexpr seconds kClosedIdLifetime{20};  // how long the id of a closed session is refused
constexpr milliseconds kAnswerPeriod{100};
constexpr seconds kAnswerDuration{1};  // how long to keep offering a session to a client
constexpr size_t kNameLength = 129;

bool IsHalfOpen(const Link& link) {
  return link.status() == kInvalidSession;
}

}  // namespace

SessionAcceptor::SessionAcceptor(std::shared_ptr<Endpoint> endpoint, Options options)
    : endpoint_(std::move(endpoint)),
      options_(std::move(options)),
      searchGroup_(base::RandomNumber() % 15 + 1),
      name_(options_.name) {
  endpoint_->ListenForSearches();
}

void SessionAcceptor::SetDeviceName(std::string name) {
  const std::lock_guard lock(mutex_);
  name_ = std::move(name);
}

std::string SessionAcceptor::deviceName() const {
  const std::lock_guard lock(mutex_);
  return name_.substr(0, kNameLength);
}

void SessionAcceptor::SetLogin(const std::shared_ptr<const Login>& login) {
  const std::lock_guard lock(mutex_);
  login_ = login;
}

bool SessionAcceptor::IsServer(const Peer& peer) const {
  std::shared_ptr<const Login> login;
  {
    const std::lock_guard lock(mutex_);
    login = login_.lock();
  }
  return login && login->IsServer(peer);
}

void SessionAcceptor::Stop() {
  std::vector<Entry> entries;
  {
    const std::lock_guard lock(mutex_);
    isStopped_ = true;
    entries = entries_;
  }
  sessionOpened_.notify_all();
  for (const Entry& entry : entries) {
    if (!entry.isHandedOut) entry.link->Close();
  }
}

std::shared_ptr<Link> SessionAcceptor::AcceptSession() {
  const std::lock_guard lock(mutex_);
  return TakeNextSession();
}

std::shared_ptr<Link> SessionAcceptor::AcceptSession(Clock::time_point deadline,
                                                     const std::atomic<bool>& stop) {
  std::unique_lock lock(mutex_);
  std::shared_ptr<Link> next;
  sessionOpened_.wait_until(lock, deadline,
                            [&] { return (next = TakeNextSession()) || stop || isStopped_; });
  return next;
}

void SessionAcceptor::WakeWaitingThreads() {
  const std::lock_guard lock(mutex_);
  sessionOpened_.notify_all();
}

std::shared_ptr<Link> SessionAcceptor::TakeNextSession() {
  const auto waits = [](const Entry& entry) {
    return !entry.isHandedOut && !IsHalfOpen(*entry.link);
  };
  const auto next = std::ranges::find_if(entries_, waits);
  if (next == entries_.end()) return nullptr;
  next->isHandedOut = true;
  return {next->link.get(), [link = next->link](Link*) { link->Close(); }};
}

size_t SessionAcceptor::waitingSessionCount() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::count_if(
      entries_, [](const Entry& entry) { return !entry.isHandedOut && !IsHalfOpen(*entry.link); });
}

size_t SessionAcceptor::halfOpenSessionCount() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::count_if(entries_,
                               [](const Entry& entry) { return IsHalfOpen(*entry.link); });
}

void SessionAcceptor::AllowClientsWithoutSessionId() {
  const std::lock_guard lock(mutex_);
  allowsClientsWithoutIdUntil_ = Clock::now() + kHalfOpenTimeout;
}

bool SessionAcceptor::WasSessionClosedRecently(const RandomId& id) {
  const std::lock_guard lock(mutex_);
  return IsRecentlyClosedId(id);
}

std::vector<RandomId> SessionAcceptor::recentlyClosedIds() const {
  const std::lock_guard lock(mutex_);
  std::vector<RandomId> ids;
  for (const auto& [id, time] : recentlyClosed_) ids.push_back(id);
  return ids;
}

std::shared_ptr<Link> SessionAcceptor::FindOrCreateSession(const RandomId& id,
                                                           bool isAnnouncedByServer) {
  std::shared_ptr<Link> link;
  std::shared_ptr<Link> evicted;
  {
    const std::lock_guard lock(mutex_);
    if (isStopped_ || IsRecentlyClosedId(id)) return nullptr;
    Entry* entry = FindSessionEntry(id);
    if (!entry) {
      evicted = TakeExcessHalfOpenSession();
      link = Link::Create(endpoint_, Role::kDevice, options_.uid, id, options_.sessions, nullptr,
                          shared_from_this());
      entry = &entries_.emplace_back(Entry{.link = link, .start = Clock::now()});
      endpoint_->ScheduleHandler(*this, entry->start + kHalfOpenTimeout);
    }
    if (isAnnouncedByServer) entry->isAnnouncedByServer = true;
    link = entry->link;
  }
  if (evicted) evicted->Close();
  return link;
}

// If there are too many half-open sessions, removes and returns the oldest one. Otherwise returns
// null. Sessions that a server has announced are removed last, because they need more time to open
// than sessions on the local network.
std::shared_ptr<Link> SessionAcceptor::TakeExcessHalfOpenSession() {
  const auto isHalfOpen = [](const Entry& entry) { return IsHalfOpen(*entry.link); };
  if (std::ranges::count_if(entries_, isHalfOpen) < kMaxHalfOpen) return nullptr;
  auto oldest = std::ranges::find_if(entries_, [&](const Entry& entry) {
    return isHalfOpen(entry) && !entry.isAnnouncedByServer;
  });
  if (oldest == entries_.end()) oldest = std::ranges::find_if(entries_, isHalfOpen);
  std::shared_ptr<Link> link = std::move(oldest->link);
  entries_.erase(oldest);
  return link;
}

bool SessionAcceptor::EnsureFreeSessionSlot() {
  if (endpoint_->HasFreeSessionSlot()) return true;
  std::unique_lock lock(mutex_);
  const auto found = std::ranges::find_if(entries_, [](const Entry& entry) {
    return entry.link->status() == kConnected && !entry.link->isPeerVerified();
  });
  if (found == entries_.end()) return false;
  const Entry oldest = *found;
  if (!oldest.isHandedOut) entries_.erase(found);
  lock.unlock();
  LogLimitReached(oldest.link->destination(), "makes room for others");
  oldest.link->EvictSession();
  if (!oldest.isHandedOut) oldest.link->Close();
  return endpoint_->HasFreeSessionSlot();
}

SessionAcceptor::Entry* SessionAcceptor::FindSessionEntry(const RandomId& id) {
  const auto isIt = [&](const Entry& entry) { return entry.link->id() == id; };
  const auto found = std::ranges::find_if(entries_, isIt);
  return found == entries_.end() ? nullptr : &*found;
}

bool SessionAcceptor::IsRecentlyClosedId(const RandomId& id) {
  const auto now = Clock::now();
  std::erase_if(recentlyClosed_,
                [&](const auto& one) { return now - one.second >= kClosedIdLifetime; });
  return recentlyClosed_.contains(id);
}

void SessionAcceptor::OnSessionOpened(Link&) {
  const std::lock_guard lock(mutex_);
  sessionOpened_.notify_all();
}

void SessionAcceptor::OnSessionClosed(Link& link) {
  // Declared before the lock, so that the session is destroyed after mutex_ is unlocked.
  std::shared_ptr<Link> closed;
  const std::lock_guard lock(mutex_);
  const auto isIt = [&](const Entry& entry) { return entry.link.get() == &link; };
  const auto found = std::ranges::find_if(entries_, isIt);
  // An evicted session was already removed. Its client may try again with the same id, so don't add
  // the id to recentlyClosed_.
  if (found == entries_.end()) return;
  recentlyClosed_[link.id()] = Clock::now();
  closed = std::move(found->link);
  entries_.erase(found);
}

bool SessionAcceptor::AcceptsMessage(const Message& message) const {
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

void SessionAcceptor::OnMessage(const Message& message, const Peer& from) {
  switch (message.command()) {
    case MSG_LAN_SEARCH2:
      // The u32 at offset 68 selects a group of devices. Only the devices in this group answer.
      if (message.size() < 88 || message.Number32(68) != searchGroup_) return;
      [[fallthrough]];
    case MSG_LAN_SEARCH:
      return AnswerSearch(message, from);
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
      return AnswerOldClientHolePunch(message, from);
    case MSG_RLY_SESSION_START:
      return OpenSessionOverOldRelay(message, from);
    default:
      return AnswerCapabilityQuery(message, from);
  }
}

// Handles a client's search on the local network. Fields of the message, by byte offset:
//   16  uid; ignored if the search is for all devices
//   52  u32 library version of the client
//   56  random id of the session
//   64  u32 SearchType: what the client wants
void SessionAcceptor::AnswerSearch(const Message& message, const Peer& from) {
  constexpr size_t kShortest = 68;
  const bool isOld = message.size() < kShortest;
  const auto type = isOld ? SearchType::kFindDevice : static_cast<SearchType>(message.Number32(64));
  if (type != SearchType::kFindDevice && message.Text(16, kUidLength) != options_.uid) return;
  if (type == SearchType::kConfirmSession) return OpenConfirmedSession(message, from);
  if (type > SearchType::kRequestSession) return;
  if (!endpoint_->CountAnswerIfWithinLimit(from.address, type == SearchType::kRequestSession))
    return;
  if (isOld) return AnswerOldClientSearch(message, from);
  if (type == SearchType::kRequestSession) return OfferSession(message, from);
  SendTwice(MakeSearchAnswer({}, type), from);
}

void SessionAcceptor::OpenConfirmedSession(const Message& message, const Peer& from) {
  std::shared_ptr<Link> link;
  {
    const std::lock_guard lock(mutex_);
    if (const Entry* entry = FindSessionEntry(message.Id(56))) link = entry->link;
  }
  if (!link) return;
  if (IsHalfOpen(*link)) link->SetPeerInfo(message.Number32(52), message.Byte(2), kUnknownRouter);
  link->OpenRoute(RouteKind::kLan, message, from);
}

void SessionAcceptor::OfferSession(const Message& search, const Peer& from) {
  const RandomId id = search.Id(56);
  if (WasSessionClosedRecently(id)) return;
  const std::shared_ptr<Link> link = FindOrCreateSession(id, false);
  if (!link || !link->EnsureFreeSessionSlot()) {
    LogLimitReached(from.address, "finds no free session");
    return SendTwice(MakeSearchAnswer(id, SearchType::kNoFreeSession), from);
  }
  if (link->status() < kInvalidSession) return;  // the session has ended
  link->StartRoundTripMeasurement(RouteKind::kLan);
  SendTwice(MakeSearchAnswer(id, SearchType::kRequestSession), from);
  const std::lock_guard lock(mutex_);
  Entry* entry = FindSessionEntry(id);
  if (!entry) return;
  entry->searcher = from;
  entry->nextAnswer = Clock::now() + kAnswerPeriod;
  endpoint_->ScheduleHandler(*this, entry->nextAnswer);
}

// Makes the answer to a search. Fields of the message, by byte offset:
//    16  uid of the device
//    52  name of the device
//   184  u32 library version of the device
//   188  random id of the session
//   196  u32 SearchType
Message SessionAcceptor::MakeSearchAnswer(const RandomId& id, SearchType type) const {
  Message answer(MSG_LAN_SEARCH_R, kToClient, 200);
  answer.SetText(16, options_.uid);
  answer.SetText(52, deviceName());
  answer.SetNumber32(184, kLibraryVersion);
  answer.SetId(188, id);
  answer.SetNumber32(196, static_cast<uint32_t>(type));
  return answer;
}

// Answers the search of an older client. Fields of the answer, by byte offset:
//   16  uid of the device
//   36  address of the client
//   52  name of the device
void SessionAcceptor::AnswerOldClientSearch(const Message&, const Peer& from) {
  Message answer(MSG_LAN_SEARCH_R, kToClient, 184);
  answer.SetText(16, options_.uid);
  answer.SetAddress(36, from.address);
  answer.SetText(52, deviceName());
  endpoint_->Send(answer, from);
}

// Sends a message twice. The second copy follows 10 to 60 ms later, when the network may be less
// busy.
void SessionAcceptor::SendTwice(Message message, const Peer& to) {
  endpoint_->Send(message, to);
  const auto time = Clock::now() + milliseconds(10) * (1 + base::RandomNumber() % 6);
  {
    constexpr size_t kMostDelayed = 100;
    const std::lock_guard lock(mutex_);
    if (delayedMessages_.size() >= kMostDelayed) return;
    delayedMessages_.push_back({time, std::move(message), to});
  }
  endpoint_->ScheduleHandler(*this, time);
}

// Answers a program on this machine that asks what the device can do. The query has the uid at
// offset 16. Fields of the answer, by byte offset:
//   16  uid of the device
//   44  i32: -1 if the query is for another device, 2 if the servers know this device, otherwise 1
//   48  seven capability bytes, each 0 or 1
void SessionAcceptor::AnswerCapabilityQuery(const Message& message, const Peer& from) {
  constexpr uint8_t kOldProtocol = 5;
  if (message.Byte(2) <= kOldProtocol || !endpoint_->CountAnswerIfWithinLimit(from.address)) return;
  const bool isMeant = message.Text(16, kUidLength) == options_.uid;
  Message answer(MSG_QUERY_CAPABILITY_R, kToClient, 64);
  answer.SetText(16, options_.uid);
  answer.SetNumber32(44, isMeant ? 1 + isLoggedIn_ : -1);
  const auto abilities = endpoint_->knownDevices().FindDevice(options_.uid).ids.abilities;
  for (size_t i = 0; i < abilities.size(); ++i) answer.SetByte(48 + i, abilities[i]);
  endpoint_->Send(answer, from);
}

// Handles a punch message of an older client, and creates the session if it is new. The message
// contains the session's id, which has only 16 bits.
void SessionAcceptor::AnswerOldClientHolePunch(const Message& message, const Peer& from) {
  if (!endpoint_->CountAnswerIfWithinLimit(from.address)) return;
  const std::shared_ptr<Link> link = FindOrCreateSession({message.Number16(36), 0});
  if (!link) return;
  link->UseShortSessionId();
  AnswerHolePunchOrOpenRoute(*link, message, from);
}

// Opens a session over an older relay. Such a relay doesn't send the session's id, only its own
// number for the session (u16 at offset 36). Repeated messages are ignored.
void SessionAcceptor::OpenSessionOverOldRelay(const Message& message, const Peer& from) {
  {
    const auto isIt = [&](const Entry& entry) {
      return entry.link->UsesRelay(from.address, message.Number16(36));
    };
    const std::lock_guard lock(mutex_);
    if (Clock::now() >= allowsClientsWithoutIdUntil_ || std::ranges::any_of(entries_, isIt)) return;
  }
  const std::shared_ptr<Link> link = FindOrCreateSession(Link::MakeRandomId().ToShortId());
  if (!link) return;
  link->UseShortSessionId();
  link->OpenRelayedRoute(message, from);
}

Clock::time_point SessionAcceptor::RunDueTasks(Clock::time_point now) {
  std::vector<DelayedMessage> due;
  std::vector<std::pair<RandomId, Peer>> searchers;
  std::vector<std::shared_ptr<Link>> timedOut;
  auto next = Clock::time_point::max();
  {
    const std::lock_guard lock(mutex_);
    for (DelayedMessage& one : delayedMessages_) {
      if (one.time <= now) due.push_back(one);
    }
    std::erase_if(delayedMessages_, [&](const DelayedMessage& one) { return one.time <= now; });
    for (const DelayedMessage& one : delayedMessages_) next = std::min(next, one.time);
    for (Entry& entry : entries_) {
      if (!IsHalfOpen(*entry.link)) continue;
      if (now >= entry.start + kHalfOpenTimeout) {
        timedOut.push_back(entry.link);
        continue;
      }
      next = std::min<Clock::time_point>(next, entry.start + kHalfOpenTimeout);
      if (!entry.searcher || now >= entry.start + kAnswerDuration) continue;
      if (now >= entry.nextAnswer) {
        entry.nextAnswer = now + kAnswerPeriod;
        searchers.emplace_back(entry.link->id(), *entry.searcher);
      }
      next = std::min(next, entry.nextAnswer);
    }
  }
  for (const DelayedMessage& one : due) endpoint_->Send(one.message, one.to);
  for (const auto& [id, peer] : searchers) {
    if (endpoint_->CountAnswerIfWithinLimit(peer.address, true))
      endpoint_->Send(MakeSearchAnswer(id, SearchType::kRequestSession), peer);
  }
  for (const auto& link : timedOut) link->Close();
  return next;
}

}  // namespace uidl
