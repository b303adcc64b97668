#include "rux/services/multi_card.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bytes.h"
#include "base/thread.h"
#include "rux/endpoint/endpoint.h"
#include "rux/endpoint/worker.h"
#include "rux/kit.h"

namespace rux {
namespace {

enum Type { kAnnouncement = 1, kAnswer, kBelongsToAnother, kIsFirst, kPiece };

constexpr size_t kPieceHead = 3;
constexpr size_t kLongHead = 7;

std::string Message(uint16_t first, Type type, uint16_t dialler, uint16_t other) {
  std::string message;
  base::AppendBig16(message, first);
  message += static_cast<char>(type);
  base::AppendBig16(message, dialler);
  base::AppendBig16(message, other);
  return message;
}

uint16_t Word(std::string_view message, size_t place) {
  return base::ReadBig16(base::AsBytes(message).data() + place);
}

bool Send(CRuxTcp& stream, std::string message) {
  return stream.SendBuff(reinterpret_cast<unsigned char*>(message.data()),
                         static_cast<int>(message.size()));
}

}  // namespace

CMultCardTcp::CMultCardTcp(MultiCards& cards, Opening& opening, uint16_t id, uint16_t peerId)
    : cards_(cards),
      rules_(RulesOf(cards.version())),
      id_(id),
      opening_(&opening),
      peerId_(peerId) {
  if (rules_.version == Version::kTwo) Log(rules_.version, "CMultCardTcp Construct ==>\n");
}

CMultCardTcp::~CMultCardTcp() {
  if (rules_.version == Version::kTwo) Log(rules_.version, "~CMultCardTcp Construct <==**\n");
}

// --- For applications

int CMultCardTcp::AddBinding(int, char* ip, unsigned short port) {
  const bool isOne = rules_.version == Version::kOne;
  IRivaRoz* const endpoint = isOne ? CreateRivaRoz() : RUX2::CreateRivaRoz();
  endpoint->SetServerBlockSize(0);
  endpoint->SetUdpSendThreadCount(1);
  if (endpoint->Create(ip, port)) {
    const std::lock_guard lock(mutex_);
    if (opening_) {
      ownEndpoints_.push_back(endpoint);
      return 1;
    }
  }
  endpoint->Destroy();
  return 0;
}

int CMultCardTcp::Connect(char* ip, unsigned short port) {
  std::list<IRivaRoz*> endpoints;
  {
    const std::lock_guard lock(mutex_);
    endpoints = ownEndpoints_;
    if (endpoints.empty()) return 0;
    connecting_ += static_cast<int>(endpoints.size());
    isInUse_ = true;
  }
  for (IRivaRoz* endpoint : endpoints) {
    endpoint->Connect(ip, port, 0, 0, 0, 50, nullptr, this, nullptr);
  }
  return 1;
}

void CMultCardTcp::Close() {
  std::list<Member> members;
  {
    const std::lock_guard lock(mutex_);
    members = members_;
  }
  for (const Member& member : members) member.stream->Close();
}

void CMultCardTcp::Destroy() {
  // Keeps the object alive until the lock below has been released.
  const std::shared_ptr<CMultCardTcp> last = shared_from_this();
  Close();
  Leave();
  const std::lock_guard lock(mutex_);
  if (lives_ > 0 && --lives_ == 0) self_.reset();
}

void CMultCardTcp::Leave() {
  std::list<IRivaRoz*> endpoints;
  {
    const std::lock_guard lock(mutex_);
    isConnected_ = false;
    // Another thread may be closing the endpoint with CloseAll, which waits only for members'
    // endpoints that have been counted. So count them before this object is removed from the
    // registry.
    if (std::exchange(opening_, nullptr)) {
      endpoints.swap(ownEndpoints_);
      cards_.ExpectEnds(endpoints.size());
      cards_.Remove(id_, peerId_);
    }
  }
  hasRoom_.SetEvent();
  for (IRivaRoz* endpoint : endpoints) cards_.End(endpoint);
}

void CMultCardTcp::AddLife() {
  const std::lock_guard lock(mutex_);
  if (lives_++ == 0) self_ = shared_from_this();
}

int CMultCardTcp::IsConnected() {
  const std::lock_guard lock(mutex_);
  return isConnected_;
}

unsigned short CMultCardTcp::GetMultCardDesID() {
  const std::lock_guard lock(mutex_);
  return peerId_;
}

void CMultCardTcp::SetFloatSize(int size) {
  const std::lock_guard lock(mutex_);
  limit_ = std::max(size, 0);
}

// Always returns an empty text, because the peers don't exchange their addresses.
int CMultCardTcp::GetRemoteIPList(char* text, int& size) {
  std::memset(text, 0, std::max(size, 0));
  return 0;
}

int CMultCardTcp::GetLocalIPList(char* text, int& size) {
  return GetRemoteIPList(text, size);
}

int CMultCardTcp::SendBuff(unsigned char* data, int length) {
  constexpr int kMostPieces = 4000;
  constexpr int kLongest = kLongestMessage - kPieceHead;
  if (!data || length <= 0 || length > kLongest) return 0;
  const std::lock_guard lock(mutex_);
  const auto pieces = static_cast<uint16_t>(nextNumber_ - oldest_);
  if (!opening_ || waiting_ > limit_ || pieces > kMostPieces) {
    hasRoom_.Reset();
    return 0;
  }
  std::string message = Number(nextNumber_) + static_cast<char>(kPiece);
  message.append(reinterpret_cast<const char*>(data), length);
  sent_[nextNumber_++] = {.message = std::move(message)};
  waiting_ += length;
  Pump();
  return 1;
}

std::string CMultCardTcp::Number(uint16_t number) const {
  std::string text;
  rules_.bigEndianPieces ? base::AppendBig16(text, number) : base::AppendLittle16(text, number);
  return text;
}

uint16_t CMultCardTcp::ReadNumber(std::string_view message) const {
  const uint8_t* bytes = base::AsBytes(message).data();
  return rules_.bigEndianPieces ? base::ReadBig16(bytes) : base::ReadLittle16(bytes);
}

// Returns whether the calling thread may wait for free space. It must be allowed to wait for every
// member.
bool CMultCardTcp::MayWait() {
  if (!Worker::MayWaitFor(nullptr)) return false;  // this thread mustn't wait for any stream
  const std::lock_guard lock(mutex_);
  return std::ranges::all_of(members_,
                             [](const Member& member) { return member.stream->MayWait(); });
}

// --- Members

CMultCardTcp::Member* CMultCardTcp::Find(const CRuxTcp& stream) {
  const auto found = std::ranges::find_if(
      members_, [&](const Member& member) { return member.stream.get() == &stream; });
  return found == members_.end() ? nullptr : &*found;
}

void CMultCardTcp::Use(Member& member) {
  // A small send buffer leaves enough blocks for members that are added later.
  constexpr int kLimit = 1'024'000;
  member.isUsable = true;
  member.stream->SetFloatDataSize(kLimit);
  member.stream->EnableAutoAjustBuffs(0);
  Log(rules_.version, "MultTcp %d's Tcp %d set state %d\n", id_, member.stream->GetStreamID(), 1);
}

void CMultCardTcp::OnMemberConnected(CRuxTcp& stream, bool isConnected) {
  {
    const std::lock_guard lock(mutex_);
    if (connecting_ == 0) return;
    if (isConnected) members_.push_back({stream.shared_from_this()});
    if (--connecting_ > 0) return;
    Announce();
    if (!MustReportEnd()) return;
  }
  Tell([this](IRuxTcpSink& sink) { sink.OnMultCardBroken(this); });
}

// Resets the connection if no member is left. Returns whether the application must be notified with
// OnMultCardBroken.
bool CMultCardTcp::MustReportEnd() {
  if (!members_.empty()) return false;
  if (std::exchange(isConnected_, false)) ForgetPieces();
  return connecting_ == 0 && std::exchange(isInUse_, false);
}

// Deletes all blocks. After the next connect, both sides number their blocks from 0 again.
void CMultCardTcp::ForgetPieces() {
  sent_.clear();
  read_.clear();
  waiting_ = held_ = 0;
  nextNumber_ = oldest_ = firstWaiting_ = nextRead_ = 0;
}

void CMultCardTcp::Announce() {
  for (const Member& member : members_) Send(*member.stream, Message(0, kAnnouncement, id_, 0));
}

void CMultCardTcp::Join(CRuxTcp& stream) {
  bool isFirst = false;
  {
    const std::lock_guard lock(mutex_);
    if (!Find(stream)) members_.push_back({stream.shared_from_this()});
    Log(rules_.version, "MultTcp %d Add Tcp %d \n", id_, stream.GetStreamID());
    Use(*Find(stream));
    isFirst = !std::exchange(isConnected_, true);
    isInUse_ = true;
    Pump();
  }
  if (isFirst) Tell([this](IRuxTcpSink& sink) { sink.OnMultCardConnect(this, 0, 1); });
}

bool CMultCardTcp::IsOf(uint16_t peerId) {
  const std::lock_guard lock(mutex_);
  return peerId_ == peerId;
}

void CMultCardTcp::OnMemberRead(CRuxTcp& stream, std::string_view message) {
  if (message.size() >= kPieceHead && message[2] == kPiece) return OnPiece(stream, message);
  if (message.size() >= kLongHead && message[2] == kAnswer) OnAnswer(stream, message);
}

void CMultCardTcp::OnAnswer(CRuxTcp& stream, std::string_view message) {
  const uint16_t newId = Word(message, 5);
  bool isFirst = false;
  int members = 0;
  {
    const std::lock_guard lock(mutex_);
    Member* const member = Find(stream);
    if (!member || member->isUsable) return;
    isFirst = !std::exchange(isConnected_, true);
    if (isFirst) {
      peerId_ = newId;
      Log(rules_.version, "multtcp %d-%d connected\n", id_, newId);
    } else {
      Log(rules_.version, "notify remote remove %d tcp\n", peerId_);
    }
    Use(*member);
    Send(stream, Message(peerId_, isFirst ? kIsFirst : kBelongsToAnother, id_, newId));
    members = static_cast<int>(members_.size());
    Pump();
  }
  if (isFirst) Tell([&](IRuxTcpSink& sink) { sink.OnMultCardConnect(this, 0, members); });
}

void CMultCardTcp::OnRoom() {
  const std::lock_guard lock(mutex_);
  Pump();
}

// Returns the member with the least unacknowledged data, so that each member gets as many blocks as
// its network can carry. Returns null if no member can accept a block.
CMultCardTcp::Member* CMultCardTcp::FindFreest() {
  Member* freest = nullptr;
  size_t least = 0;
  for (Member& member : members_) {
    if (!member.isUsable || member.stream->IsFullBuffs(kData)) continue;
    const size_t waiting = member.stream->GetAppBuffAndRuxWndBuffSize();
    if (freest && waiting >= least) continue;
    freest = &member;
    least = waiting;
  }
  return freest;
}

void CMultCardTcp::Pump() {
  for (; firstWaiting_ != nextNumber_; ++firstWaiting_) {
    const auto found = sent_.find(firstWaiting_);
    if (found == sent_.end() || found->second.carrier || found->second.hasArrived) continue;
    Member* const member = FindFreest();
    if (!member || !Send(*member->stream, found->second.message)) return;
    found->second.carrier = member->stream.get();
  }
}

void CMultCardTcp::OnMemberWritten(std::string_view message) {
  if (message.size() < kPieceHead || message[2] != kPiece) return;
  const std::lock_guard lock(mutex_);
  const auto found = sent_.find(ReadNumber(message));
  if (found == sent_.end()) return;
  found->second.hasArrived = true;
  for (auto at = sent_.find(oldest_); at != sent_.end() && at->second.hasArrived;
       at = sent_.find(oldest_)) {
    waiting_ -= at->second.message.size() - kPieceHead;
    sent_.erase(at);
    ++oldest_;
  }
  hasRoom_.SetEvent();
}

void CMultCardTcp::OnPiece(const CRuxTcp& stream, std::string_view message) {
  constexpr int kMostAhead = 8192;
  constexpr size_t kMostBytes = 64 << 20;
  std::unique_lock lock(mutex_);
  const Member* const member = Find(stream);
  if (!member || !member->isUsable) return;  // a correct peer doesn't send blocks yet
  const uint16_t number = ReadNumber(message);
  const int ahead = Ahead(number, nextRead_);
  if (ahead < 0 || ahead > kMostAhead) return;
  if (read_.try_emplace(number, message.substr(kPieceHead)).second) {
    held_ += message.size();
  } else {
    Log(rules_.version, "read dump buff2 %d\n", number);
  }
  // Only one thread at a time passes blocks to the application, because they must stay in order.
  // The other threads store their blocks until the buffer is half full.
  if (isReporting_) {
    if (read_.size() > kMostAhead / 2 || held_ > kMostBytes / 2) isFull_ = true;
    return;
  }
  if (held_ > kMostBytes && !read_.contains(nextRead_)) {
    // Too much data waits for a missing block. The members have already acknowledged this data, so
    // it can't be refused and requested again.
    lock.unlock();
    return Close();
  }
  isReporting_ = true;
  for (auto next = read_.find(nextRead_); next != read_.end(); next = read_.find(nextRead_)) {
    std::string data = std::move(next->second);
    read_.erase(next);
    held_ -= data.size() + kPieceHead;
    ++nextRead_;
    lock.unlock();
    Tell([&](IRuxTcpSink& sink) {
      sink.OnMultCardRead(this, reinterpret_cast<unsigned char*>(data.data()),
                          static_cast<int>(data.size()));
    });
    lock.lock();
  }
  isReporting_ = isFull_ = false;
}

size_t CMultCardTcp::CountHeld(const CRuxTcp& stream) {
  const std::lock_guard lock(mutex_);
  return !members_.empty() && members_.front().stream.get() == &stream ? held_ : 0;
}

void CMultCardTcp::OnGone(CRuxTcp& stream) {
  bool isLast = false;
  std::shared_ptr<CRuxTcp> gone;
  {
    const std::lock_guard lock(mutex_);
    if (!Find(stream)) return;
    gone = stream.shared_from_this();
    std::erase_if(members_, [&](const Member& member) { return member.stream == gone; });
    // The blocks that this member has sent may not have arrived, so send them again over other
    // members. The peer recognises duplicates by their numbers.
    for (auto& [number, piece] : sent_) {
      if (piece.carrier == &stream) piece.carrier = nullptr;
    }
    firstWaiting_ = oldest_;
    isLast = MustReportEnd();
    Pump();
  }
  hasRoom_.SetEvent();
  if (isLast) Tell([this](IRuxTcpSink& sink) { sink.OnMultCardBroken(this); });
}

template <typename Report>
void CMultCardTcp::Tell(const Report& report) {
  // This object exists as long as the endpoints of the members, whose threads call this function.
  Opening* opening;
  {
    const std::lock_guard lock(mutex_);
    opening = opening_;
  }
  if (!opening) return;
  opening->events().RunIfOpen([&] {
    if (IRuxTcpSink* const sink = *opening->endpoint().sink()) report(*sink);
  });
}

// --- The registry

std::shared_ptr<CMultCardTcp> MultiCards::New(uint16_t peerId) {
  const std::lock_guard lock(mutex_);
  // Remove the multi-card streams that neither a member nor an application uses any more.
  std::erase_if(cards_, [](const auto& entry) { return entry.second.use_count() == 1; });
  do {
    ++lastId_;
  } while (lastId_ == 0 || cards_.contains(lastId_));
  Log(version_, "CreateMultCard %d\n", lastId_);
  return cards_[lastId_] = std::make_shared<CMultCardTcp>(*this, opening_, lastId_, peerId);
}

std::shared_ptr<CMultCardTcp> MultiCards::Find(uint16_t id) {
  const std::lock_guard lock(mutex_);
  const auto found = cards_.find(id);
  return found == cards_.end() ? nullptr : found->second;
}

void MultiCards::Remove(uint16_t id, uint16_t peerId) {
  std::shared_ptr<CMultCardTcp> last;
  const std::lock_guard lock(mutex_);
  const auto found = cards_.find(id);
  if (found == cards_.end()) return;
  last = found->second;
  cards_.erase(found);
  Log(version_, "remove mtcp %d-%d\n", id, peerId);
}

void MultiCards::OnRead(CRuxTcp& stream, std::shared_ptr<CMultCardTcp> card,
                        std::string_view message) {
  if (message.size() < kPieceHead) return;
  const int type = message[2];
  if (type == kPiece || type == kAnswer) {
    if (card) card->OnMemberRead(stream, message);
    return;
  }
  if (message.size() < kLongHead) return;
  const uint16_t dialler = Word(message, 3);
  if (type == kAnnouncement && !card) {
    card = New(dialler);
    Log(version_, "===========new multcardtcp %d\n", card->GetMultCardID());
    stream.SetCard(card);
    Send(stream, Message(0, kAnswer, dialler, card->GetMultCardID()));
  } else if (type == kIsFirst && card && card->GetMultCardID() == Word(message, 5)) {
    card->Join(stream);
  } else if (type == kBelongsToAnother && card && card->GetMultCardID() == Word(message, 5)) {
    // Only the client that has created the multi-card stream may add members to it.
    const auto other = Find(Word(message, 0));
    if (!other || !other->IsOf(dialler)) {
      return Log(version_, "can not found %d tcp\n", Word(message, 0));
    }
    Log(version_, "remove tcp %d\n", card->GetMultCardID());
    Remove(card->GetMultCardID(), card->GetMultCardDesID());
    stream.SetCard(other);
    other->Join(stream);
  }
}

void MultiCards::ExpectEnds(size_t count) {
  const std::lock_guard lock(mutex_);
  ending_ += count;
}

void MultiCards::End(IRivaRoz* endpoint) {
  const auto end = [this, endpoint] {
    endpoint->Destroy();
    const std::lock_guard lock(mutex_);
    --ending_;
    changed_.notify_all();
  };
  Worker::IsCurrent() ? base::RunInBackground(end) : end();
}

void MultiCards::Clear() {
  std::map<uint16_t, std::shared_ptr<CMultCardTcp>> cards;
  {
    const std::lock_guard lock(mutex_);
    cards.swap(cards_);
  }
  for (const auto& [id, card] : cards) {
    card->Close();
    card->Leave();
  }
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return ending_ == 0; });
}

}  // namespace rux
