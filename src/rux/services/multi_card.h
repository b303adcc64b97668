// A multi-card stream uses several network cards at the same time. It consists of members: ordinary
// streams, each of which uses a different network card.
//
// The connecting endpoint is called the client here, and the accepting endpoint is called the
// server. The client connects all members. The server doesn't know yet which members belong
// together, so both sides exchange these messages over each member:
//
//   1. The client announces itself (message type 1).
//   2. The server creates a new multi-card stream for this member, and answers with the id of the
//      new stream (type 2).
//   3. The client keeps only the multi-card stream of the first answer that it receives, and
//      confirms it (type 4). It replies to every later answer with the id of the stream that it has
//      kept (type 3). The server then moves the member to that stream and removes the new one.
//
// These messages have the following layout. Numbers are big-endian:
//
//    0  u16  types 3 and 4: id of the server's multi-card stream that the client has kept;
//            types 1 and 2: 0
//    2  u8   type
//    3  u16  id of the client's multi-card stream
//    5  u16  types 2 to 4: id of the multi-card stream that the server has created for this member;
//            type 1: 0
//
// After that, each call of SendBuff sends one block of data over one of the members:
//
//    0  u16  number of the block: big-endian in version 1, little-endian in version 2
//    2  u8   type, always 5
//    3       data of the application
#pragma once

#include <atomic>
#include <condition_variable>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/core/version_rules.h"
#include "rux/endpoint/event.h"

namespace rux {

class EndpointRuntime;
class CRuxTcp;
class MultiCardRegistry;

// All functions can be called from any thread.
class CMultCardTcp final : public IMultCardTcp, public std::enable_shared_from_this<CMultCardTcp> {
 public:
  CMultCardTcp(MultiCardRegistry& registry, EndpointRuntime& runtime, uint16_t id, uint16_t peerId);
  ~CMultCardTcp();

  // --- Called by applications

  int AddBinding(int, char* ip, unsigned short port) override;
  int Connect(char* ip, unsigned short port) override;
  void Close() override;
  void Destroy() override;
  int SendBuff(unsigned char* data, int length) override;
  void AddLife() override;
  int IsConnected() override;
  unsigned short GetMultCardID() override { return id_; }
  unsigned short GetMultCardDesID() override;
  void SetFloatSize(int size) override;
  int GetRemoteIPList(char* text, int& size) override;
  int GetLocalIPList(char* text, int& size) override;
  IWaitEvent* GetWaitEvent() override { return &hasFreeSpace_; }

  // --- Called by the members, which must not hold a lock during the call

  void OnMemberConnectResult(CRuxTcp& stream, bool isConnected);
  void OnMemberMessage(CRuxTcp& stream, std::string_view message);
  void OnBlockDelivered(std::string_view message);
  void OnMemberHasFreeSpace();
  void OnMemberClosed(CRuxTcp& stream);
  // Returns whether the members must refuse data until the application has received earlier blocks.
  bool IsReceiveBufferFull() const { return isReceiveBufferFull_; }
  // Returns how many received bytes wait for a missing block. To count them only once, returns 0
  // for all members except the first.
  size_t GetMemberShareOfBufferedBytes(const CRuxTcp& member);

  // --- Called by the endpoint that has created the multi-card stream

  // Adds a stream that the client has assigned to this multi-card stream.
  void AddMember(CRuxTcp& stream);
  bool HasPeerId(uint16_t peerId);
  // Stops all events, and destroys the endpoints that AddBinding has created.
  void DetachFromEndpoint();
  // Removes this stream, because the client moves its member to another stream. Returns false if
  // the application already uses this stream.
  bool RemoveUnlessConnected();

 private:
  struct Member {
    std::shared_ptr<CRuxTcp> stream;
    // True if both sides know that the stream is a member. Only then can it carry blocks.
    bool isConfirmed = false;
  };
  struct SentBlock {
    std::string message;
    const CRuxTcp* member = nullptr;  // null until a member has accepted the block
    bool isDelivered = false;
  };

  std::string EncodeBlockNumber(uint16_t number) const;
  uint16_t DecodeBlockNumber(std::string_view message) const;
  void OnServerAnswer(CRuxTcp& stream, std::string_view message);
  void OnBlockReceived(const CRuxTcp& stream, std::string_view message);
  bool CanCurrentThreadWaitForMembers();
  template <typename CallMethod>
  void CallSink(const CallMethod& callMethod);
  // These functions must be called with mutex_ locked:
  void AnnounceToServer();
  void SendWaitingBlocks();
  Member* FindLeastBusyMember();
  bool ResetIfDisconnected();
  void ClearBlockQueues();
  Member* FindMember(const CRuxTcp& stream);
  void StartUsingMember(Member& member);

  MultiCardRegistry& registry_;
  const VersionRules& rules_;
  const uint16_t id_;
  Event hasFreeSpace_{[this] { return CanCurrentThreadWaitForMembers(); }};
  std::atomic<bool> isReceiveBufferFull_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  EndpointRuntime* runtime_;  // null after DetachFromEndpoint
  int referenceCount_ = 0;
  std::shared_ptr<CMultCardTcp> self_;  // keeps the object alive while an application uses it
  uint16_t peerId_;                     // 0 until the peer's id is known
  bool isConnected_ = false;
  // The application must receive OnMultCardBroken when no member is left.
  bool mustReportBroken_ = false;
  std::list<IRivaRoz*> ownEndpoints_;  // created by AddBinding, one for each network card
  int connectingMembers_ = 0;          // when this falls to 0, the client announces itself
  std::list<Member> members_;

  // SendBuff refuses data while more bytes than this are queued or on their way to the peer.
  size_t sendBufferSize_ = 4 << 20;
  size_t undeliveredBytes_ = 0;  // size of the data in sentBlocks_
  uint16_t nextSendNumber_ = 0;
  uint16_t oldestUndelivered_ = 0;
  uint16_t firstUnassigned_ = 0;  // all earlier blocks have been passed to a stream in members_
  // All blocks from oldestUndelivered_ on, by their numbers.
  std::map<uint16_t, SentBlock> sentBlocks_;

  uint16_t nextReceiveNumber_ = 0;
  // Blocks that the application hasn't received yet, by their numbers.
  std::map<uint16_t, std::string> receivedBlocks_;
  size_t receivedBytes_ = 0;   // total size of receivedBlocks_ in bytes
  bool isDelivering_ = false;  // a thread is passing blocks to the application
};

// All multi-card streams of an endpoint, by their ids.
class MultiCardRegistry {
 public:
  MultiCardRegistry(Version version, EndpointRuntime& runtime)
      : version_(version), runtime_(runtime) {}

  // Creates a multi-card stream. "peerId" is the id that the client has announced, or 0 if this
  // side is the client.
  std::shared_ptr<CMultCardTcp> CreateMultiCardStream(uint16_t peerId = 0);
  void RemoveMultiCardStream(uint16_t id, uint16_t peerIdForLog);
  // Handles a message that a member has received. The second argument is the multi-card stream that
  // the member belongs to, or null if the member hasn't been assigned to one yet.
  void OnMemberMessage(CRuxTcp& member, std::shared_ptr<CMultCardTcp> multiCardStream,
                       std::string_view message);
  void CloseAll();

  // Makes CloseAll wait until DestroyEndpoint has destroyed this many endpoints.
  void AddPendingEndpointDestructions(size_t destructionCount);
  // Destroys an endpoint. If this is called inside an event callback, the endpoint is destroyed in
  // the background.
  void DestroyEndpoint(IRivaRoz* endpoint);

  Version version() const { return version_; }

 private:
  std::shared_ptr<CMultCardTcp> FindMultiCardStream(uint16_t id);

  const Version version_;
  EndpointRuntime& runtime_;

  std::mutex mutex_;
  std::condition_variable endpointDestroyed_;
  // Guarded by mutex_:
  std::map<uint16_t, std::shared_ptr<CMultCardTcp>> streams_;
  uint16_t lastServerStreamId_ = 0;
  size_t endpointsToDestroy_ = 0;  // how many endpoints CloseAll must still wait for
};

}  // namespace rux
