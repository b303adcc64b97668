#include "rux/services/multi_card.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/thread.h"
#include "rux/endpoint/endpoint.h"
#include "rux/endpoint/worker.h"
#include "rux/library.h"

namespace rux {
namespace {

enum Type { kAnnouncement = 1, kAnswer, kJoinExisting, kFirstMember, kBlock };

constexpr size_t kBlockHeaderSize = 3;
constexpr size_t kControlMessageSize = 7;

std::string MakeControlMessage(uint16_t targetId, Type type, uint16_t clientId, uint16_t serverId) {
  std::string message;
  base::AppendBigEndian16(message, targetId);
  message += static_cast<char>(type);
  base::AppendBigEndian16(message, clientId);
  base::AppendBigEndian16(message, serverId);
  return message;
}

uint16_t ReadWord(std::string_view message, size_t offset) {
  return base::ReadBigEndian16(base::AsBytes(message).data() + offset);
}

bool SendToMember(CRuxTcp& stream, std::string message) {
  return stream.SendBuff(reinterpret_cast<unsigned char*>(message.data()),
                         static_cast<int>(message.size()));
}

}  // namespace

CMultCardTcp::CMultCardTcp(MultiCardRegistry& registry, EndpointRuntime& runtime, uint16_t id,
                           uint16_t peerId)
    : registry_(registry),
      rules_(GetVersionRules(registry.version())),
      id_(id),
      runtime_(&runtime),
      peerId_(peerId) {
  if (rules_.version == Version::kTwo) Log(rules_.version, "CMultCardTcp Construct ==>\n");
}

CMultCardTcp::~CMultCardTcp() {
  if (rules_.version == Version::kTwo) Log(rules_.version, "~CMultCardTcp Construct <==**\n");
}

// --- Called by applications

int CMultCardTcp::AddBinding(int, char* ip, unsigned short port) {
  const bool isVersionOne = rules_.version == Version::kOne;
  IRivaRoz* const endpoint = isVersionOne ? CreateRivaRoz() : RUX2::CreateRivaRoz();
  endpoint->SetServerBlockSize(0);
  endpoint->SetUdpSendThreadCount(1);
  if (endpoint->Create(ip, port)) {
    const std::lock_guard lock(mutex_);
    if (runtime_) {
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
    connectingMembers_ += static_cast<int>(endpoints.size());
    mustReportBroken_ = true;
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
  DetachFromEndpoint();
  const std::lock_guard lock(mutex_);
  if (referenceCount_ > 0 && --referenceCount_ == 0) self_.reset();
}

void CMultCardTcp::DetachFromEndpoint() {
  std::list<IRivaRoz*> endpoints;
  {
    const std::lock_guard lock(mutex_);
    isConnected_ = false;
    // Register the endpoints for destruction before this object is removed from the registry.
    // Otherwise, CloseAll could return in another thread before they are destroyed.
    if (std::exchange(runtime_, nullptr)) {
      endpoints.swap(ownEndpoints_);
      registry_.AddPendingEndpointDestructions(endpoints.size());
      registry_.RemoveMultiCardStream(id_, peerId_);
    }
  }
  hasFreeSpace_.SetEvent();
  for (IRivaRoz* endpoint : endpoints) registry_.DestroyEndpoint(endpoint);
}

bool CMultCardTcp::RemoveUnlessConnected() {
  const std::lock_guard lock(mutex_);
  if (isConnected_) return false;
  Log(rules_.version, "remove tcp %d\n", id_);
  runtime_ = nullptr;
  registry_.RemoveMultiCardStream(id_, peerId_);
  hasFreeSpace_.SetEvent();
  return true;
}

void CMultCardTcp::AddLife() {
  const std::lock_guard lock(mutex_);
  if (referenceCount_++ == 0) self_ = shared_from_this();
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
  sendBufferSize_ = std::max(size, 0);
}

// Always returns an empty string, because the peers don't exchange their addresses.
int CMultCardTcp::GetRemoteIPList(char* text, int& size) {
  std::memset(text, 0, std::max(size, 0));
  return 0;
}

int CMultCardTcp::GetLocalIPList(char* text, int& size) {
  return GetRemoteIPList(text, size);
}

int CMultCardTcp::SendBuff(unsigned char* data, int length) {
  constexpr int kMaxUndeliveredBlocks = 4000;
  constexpr int kMaxLength = kMaxMessageSize - kBlockHeaderSize;
  if (!data || length <= 0 || length > kMaxLength) return 0;
  const std::lock_guard lock(mutex_);
  const auto undeliveredBlocks = static_cast<uint16_t>(nextSendNumber_ - oldestUndelivered_);
  if (!runtime_ || undeliveredBytes_ > sendBufferSize_ ||
      undeliveredBlocks > kMaxUndeliveredBlocks) {
    hasFreeSpace_.Reset();
    return 0;
  }
  std::string message = EncodeBlockNumber(nextSendNumber_) + static_cast<char>(kBlock);
  message.append(reinterpret_cast<const char*>(data), length);
  sentBlocks_[nextSendNumber_++] = {.message = std::move(message)};
  undeliveredBytes_ += length;
  SendWaitingBlocks();
  return 1;
}

std::string CMultCardTcp::EncodeBlockNumber(uint16_t number) const {
  std::string text;
  rules_.usesBigEndianBlockNumbers ? base::AppendBigEndian16(text, number)
                                   : base::AppendLittleEndian16(text, number);
  return text;
}

uint16_t CMultCardTcp::DecodeBlockNumber(std::string_view message) const {
  const uint8_t* bytes = base::AsBytes(message).data();
  return rules_.usesBigEndianBlockNumbers ? base::ReadBigEndian16(bytes)
                                          : base::ReadLittleEndian16(bytes);
}

// Returns whether the calling thread may wait for free space. This is possible only if it may wait
// for every member.
bool CMultCardTcp::CanCurrentThreadWaitForMembers() {
  // Some event callbacks mustn't wait for any stream.
  if (!Worker::CanCurrentThreadWaitFor(nullptr)) return false;
  const std::lock_guard lock(mutex_);
  return std::ranges::all_of(members_, [](const Member& member) {
    return member.stream->CanCurrentThreadWaitForStream();
  });
}

// --- Members

CMultCardTcp::Member* CMultCardTcp::FindMember(const CRuxTcp& stream) {
  const auto found = std::ranges::find_if(
      members_, [&](const Member& member) { return member.stream.get() == &stream; });
  return found == members_.end() ? nullptr : &*found;
}

void CMultCardTcp::StartUsingMember(Member& member) {
  // With a small send buffer, this member can't accept all waiting blocks. So some blocks are left
  // for members that are added later.
  constexpr int kMemberBufferSize = 1'024'000;
  member.isConfirmed = true;
  member.stream->SetFloatDataSize(kMemberBufferSize);
  member.stream->EnableAutoAjustBuffs(0);
  Log(rules_.version, "MultTcp %d's Tcp %d set state %d\n", id_, member.stream->GetStreamID(), 1);
}

void CMultCardTcp::OnMemberConnectResult(CRuxTcp& stream, bool isConnected) {
  {
    const std::lock_guard lock(mutex_);
    if (connectingMembers_ == 0) return;
    if (isConnected) members_.push_back({stream.shared_from_this()});
    if (--connectingMembers_ > 0) return;
    AnnounceToServer();
    if (!ResetIfDisconnected()) return;
  }
  CallSink([this](IRuxTcpSink& sink) { sink.OnMultCardBroken(this); });
}

// Resets the connection if no member is left. Returns whether the application must be notified with
// OnMultCardBroken.
bool CMultCardTcp::ResetIfDisconnected() {
  if (!members_.empty()) return false;
  if (std::exchange(isConnected_, false)) ClearBlockQueues();
  return connectingMembers_ == 0 && std::exchange(mustReportBroken_, false);
}

// Deletes all blocks. When the stream connects again, both sides number their blocks from 0.
void CMultCardTcp::ClearBlockQueues() {
  sentBlocks_.clear();
  receivedBlocks_.clear();
  undeliveredBytes_ = receivedBytes_ = 0;
  nextSendNumber_ = oldestUndelivered_ = firstUnassigned_ = nextReceiveNumber_ = 0;
}

void CMultCardTcp::AnnounceToServer() {
  for (const Member& member : members_)
    SendToMember(*member.stream, MakeControlMessage(0, kAnnouncement, id_, 0));
}

void CMultCardTcp::AddMember(CRuxTcp& stream) {
  bool isFirst = false;
  {
    const std::lock_guard lock(mutex_);
    if (!FindMember(stream)) members_.push_back({stream.shared_from_this()});
    Log(rules_.version, "MultTcp %d Add Tcp %d \n", id_, stream.GetStreamID());
    StartUsingMember(*FindMember(stream));
    isFirst = !std::exchange(isConnected_, true);
    mustReportBroken_ = true;
    SendWaitingBlocks();
  }
  if (isFirst) CallSink([this](IRuxTcpSink& sink) { sink.OnMultCardConnect(this, 0, 1); });
}

bool CMultCardTcp::HasPeerId(uint16_t peerId) {
  const std::lock_guard lock(mutex_);
  return peerId_ == peerId;
}

void CMultCardTcp::OnMemberMessage(CRuxTcp& stream, std::string_view message) {
  if (message.size() >= kBlockHeaderSize && message[2] == kBlock)
    return OnBlockReceived(stream, message);
  if (message.size() >= kControlMessageSize && message[2] == kAnswer)
    OnServerAnswer(stream, message);
}

void CMultCardTcp::OnServerAnswer(CRuxTcp& stream, std::string_view message) {
  const uint16_t newId = ReadWord(message, 5);
  bool isFirst = false;
  int members = 0;
  {
    std::unique_lock lock(mutex_);
    Member* const member = FindMember(stream);
    if (!member || member->isConfirmed) return;
    if (isConnected_ && newId == peerId_) {
      // The server has given the id of this connection to a new stream. So the server has restarted
      // and expects block 0. Close the connection, so that the application connects again.
      lock.unlock();
      return Close();
    }
    isFirst = !std::exchange(isConnected_, true);
    if (isFirst) {
      peerId_ = newId;
      Log(rules_.version, "multtcp %d-%d connected\n", id_, newId);
    } else {
      Log(rules_.version, "notify remote remove %d tcp\n", peerId_);
    }
    StartUsingMember(*member);
    SendToMember(stream,
                 MakeControlMessage(peerId_, isFirst ? kFirstMember : kJoinExisting, id_, newId));
    members = static_cast<int>(members_.size());
    SendWaitingBlocks();
  }
  if (isFirst) CallSink([&](IRuxTcpSink& sink) { sink.OnMultCardConnect(this, 0, members); });
}

void CMultCardTcp::OnMemberHasFreeSpace() {
  const std::lock_guard lock(mutex_);
  SendWaitingBlocks();
}

// Returns the member with the least unacknowledged data, so that each member gets as many blocks as
// its network can carry. Returns null if no member can accept a block.
CMultCardTcp::Member* CMultCardTcp::FindLeastBusyMember() {
  Member* leastBusy = nullptr;
  size_t fewestBytes = 0;
  for (Member& member : members_) {
    if (!member.isConfirmed || member.stream->IsFullBuffs(kData)) continue;
    const size_t unacknowledged = member.stream->GetAppBuffAndRuxWndBuffSize();
    if (leastBusy && unacknowledged >= fewestBytes) continue;
    leastBusy = &member;
    fewestBytes = unacknowledged;
  }
  return leastBusy;
}

void CMultCardTcp::SendWaitingBlocks() {
  for (; firstUnassigned_ != nextSendNumber_; ++firstUnassigned_) {
    const auto found = sentBlocks_.find(firstUnassigned_);
    if (found == sentBlocks_.end() || found->second.member || found->second.isDelivered) continue;
    Member* const member = FindLeastBusyMember();
    if (!member || !SendToMember(*member->stream, found->second.message)) return;
    found->second.member = member->stream.get();
  }
}

void CMultCardTcp::OnBlockDelivered(std::string_view message) {
  if (message.size() < kBlockHeaderSize || message[2] != kBlock) return;
  const std::lock_guard lock(mutex_);
  const auto found = sentBlocks_.find(DecodeBlockNumber(message));
  if (found == sentBlocks_.end()) return;
  found->second.isDelivered = true;
  for (auto at = sentBlocks_.find(oldestUndelivered_);
       at != sentBlocks_.end() && at->second.isDelivered;
       at = sentBlocks_.find(oldestUndelivered_)) {
    undeliveredBytes_ -= at->second.message.size() - kBlockHeaderSize;
    sentBlocks_.erase(at);
    ++oldestUndelivered_;
  }
  hasFreeSpace_.SetEvent();
}

void CMultCardTcp::OnBlockReceived(const CRuxTcp& stream, std::string_view message) {
  constexpr int kMaxBlocksAhead = 8192;
  constexpr size_t kMaxReceivedBytes = 64 << 20;
  std::unique_lock lock(mutex_);
  const Member* const member = FindMember(stream);
  if (!member || !member->isConfirmed) return;  // correct peers use only confirmed members
  const uint16_t number = DecodeBlockNumber(message);
  const int ahead = SubtractPacketNumbers(number, nextReceiveNumber_);
  if (ahead < 0 || ahead > kMaxBlocksAhead) return;
  if (receivedBlocks_.try_emplace(number, message.substr(kBlockHeaderSize)).second) {
    receivedBytes_ += message.size();
  } else {
    Log(rules_.version, "read dump buff2 %d\n", number);
  }
  // Only one thread at a time passes blocks to the application, so that they stay in order. The
  // other threads only store their blocks.
  if (isDelivering_) {
    if (receivedBlocks_.size() > kMaxBlocksAhead / 2 || receivedBytes_ > kMaxReceivedBytes / 2)
      isReceiveBufferFull_ = true;
    return;
  }
  if (receivedBytes_ > kMaxReceivedBytes && !receivedBlocks_.contains(nextReceiveNumber_)) {
    // Too much data waits for a missing block. The peer wouldn't send this data again if it were
    // discarded, so close the stream.
    lock.unlock();
    return Close();
  }
  isDelivering_ = true;
  for (auto next = receivedBlocks_.find(nextReceiveNumber_); next != receivedBlocks_.end();
       next = receivedBlocks_.find(nextReceiveNumber_)) {
    std::string data = std::move(next->second);
    receivedBlocks_.erase(next);
    receivedBytes_ -= data.size() + kBlockHeaderSize;
    ++nextReceiveNumber_;
    lock.unlock();
    CallSink([&](IRuxTcpSink& sink) {
      sink.OnMultCardRead(this, reinterpret_cast<unsigned char*>(data.data()),
                          static_cast<int>(data.size()));
    });
    lock.lock();
  }
  isDelivering_ = isReceiveBufferFull_ = false;
}

size_t CMultCardTcp::GetMemberShareOfBufferedBytes(const CRuxTcp& member) {
  const std::lock_guard lock(mutex_);
  return !members_.empty() && members_.front().stream.get() == &member ? receivedBytes_ : 0;
}

void CMultCardTcp::OnMemberClosed(CRuxTcp& stream) {
  bool isLast = false;
  std::shared_ptr<CRuxTcp> closedMember;
  {
    const std::lock_guard lock(mutex_);
    if (!FindMember(stream)) return;
    closedMember = stream.shared_from_this();
    std::erase_if(members_, [&](const Member& member) { return member.stream == closedMember; });
    // The blocks that this member has sent may not have arrived, so send them again over other
    // members. The peer recognises duplicates by their numbers.
    for (auto& [number, block] : sentBlocks_) {
      if (block.member == &stream) block.member = nullptr;
    }
    firstUnassigned_ = oldestUndelivered_;
    isLast = ResetIfDisconnected();
    SendWaitingBlocks();
  }
  hasFreeSpace_.SetEvent();
  if (isLast) CallSink([this](IRuxTcpSink& sink) { sink.OnMultCardBroken(this); });
}

template <typename CallMethod>
void CMultCardTcp::CallSink(const CallMethod& callMethod) {
  // The runtime stays valid after mutex_ is unlocked: only threads of the members call this
  // function, and the runtime exists until they have ended.
  EndpointRuntime* runtime;
  {
    const std::lock_guard lock(mutex_);
    runtime = runtime_;
  }
  if (!runtime) return;
  runtime->eventGate().RunIfOpen([&] {
    if (IRuxTcpSink* const sink = *runtime->endpoint().sink()) callMethod(*sink);
  });
}

// --- The registry

std::shared_ptr<CMultCardTcp> MultiCardRegistry::CreateMultiCardStream(uint16_t peerId) {
  const std::lock_guard lock(mutex_);
  // Remove the multi-card streams that neither a member nor an application uses any more.
  std::erase_if(streams_, [](const auto& entry) { return entry.second.use_count() == 1; });
  // Clients choose random ids. If they all counted from 1, a server couldn't tell them apart.
  const bool isClient = peerId == 0;
  uint16_t id;
  do {
    id = isClient ? static_cast<uint16_t>(base::RandomNumber()) : ++lastServerStreamId_;
  } while (id == 0 || streams_.contains(id));
  Log(version_, "CreateMultCard %d\n", id);
  return streams_[id] = std::make_shared<CMultCardTcp>(*this, runtime_, id, peerId);
}

std::shared_ptr<CMultCardTcp> MultiCardRegistry::FindMultiCardStream(uint16_t id) {
  const std::lock_guard lock(mutex_);
  const auto found = streams_.find(id);
  return found == streams_.end() ? nullptr : found->second;
}

void MultiCardRegistry::RemoveMultiCardStream(uint16_t id, uint16_t peerIdForLog) {
  std::shared_ptr<CMultCardTcp> last;
  const std::lock_guard lock(mutex_);
  const auto found = streams_.find(id);
  if (found == streams_.end()) return;
  last = found->second;
  streams_.erase(found);
  Log(version_, "remove mtcp %d-%d\n", id, peerIdForLog);
}

void MultiCardRegistry::OnMemberMessage(CRuxTcp& member,
                                        std::shared_ptr<CMultCardTcp> multiCardStream,
                                        std::string_view message) {
  if (message.size() < kBlockHeaderSize) return;
  const int type = message[2];
  if (type == kBlock || type == kAnswer) {
    if (multiCardStream) multiCardStream->OnMemberMessage(member, message);
    return;
  }
  if (message.size() < kControlMessageSize) return;
  const uint16_t clientId = ReadWord(message, 3);
  if (type == kAnnouncement && !multiCardStream) {
    multiCardStream = CreateMultiCardStream(clientId);
    Log(version_, "===========new multcardtcp %d\n", multiCardStream->GetMultCardID());
    member.SetMultiCardStream(multiCardStream);
    SendToMember(member,
                 MakeControlMessage(0, kAnswer, clientId, multiCardStream->GetMultCardID()));
  } else if (type == kFirstMember && multiCardStream &&
             multiCardStream->GetMultCardID() == ReadWord(message, 5)) {
    multiCardStream->AddMember(member);
  } else if (type == kJoinExisting && multiCardStream &&
             multiCardStream->GetMultCardID() == ReadWord(message, 5)) {
    // Only the client that has created a multi-card stream may add members to it. After a restart
    // of the server, the client may still name an old stream. The old id can now be unknown, or
    // belong to a new stream, even to the member's own.
    const auto existing = FindMultiCardStream(ReadWord(message, 0));
    if (!existing || !existing->HasPeerId(clientId)) {
      Log(version_, "can not found %d tcp\n", ReadWord(message, 0));
      return member.Close();  // otherwise, the client would keep using this member
    }
    if (existing != multiCardStream && !multiCardStream->RemoveUnlessConnected()) return;
    member.SetMultiCardStream(existing);
    existing->AddMember(member);
  }
}

void MultiCardRegistry::AddPendingEndpointDestructions(size_t destructionCount) {
  const std::lock_guard lock(mutex_);
  endpointsToDestroy_ += destructionCount;
}

void MultiCardRegistry::DestroyEndpoint(IRivaRoz* endpoint) {
  const auto end = [this, endpoint] {
    endpoint->Destroy();
    const std::lock_guard lock(mutex_);
    --endpointsToDestroy_;
    endpointDestroyed_.notify_all();
  };
  Worker::IsCalledOnEventThread() ? base::RunInBackground(end) : end();
}

void MultiCardRegistry::CloseAll() {
  std::map<uint16_t, std::shared_ptr<CMultCardTcp>> streams;
  {
    const std::lock_guard lock(mutex_);
    streams.swap(streams_);
  }
  for (const auto& [id, card] : streams) {
    card->Close();
    card->DetachFromEndpoint();
  }
  std::unique_lock lock(mutex_);
  endpointDestroyed_.wait(lock, [this] { return endpointsToDestroy_ == 0; });
}

}  // namespace rux
