// A multi-card stream uses several network cards at the same time. It consists of members: ordinary
// streams, each of which uses a different network card.
//
// The connecting endpoint, called the client here, connects all members and announces itself on
// each of them. The accepting endpoint, called the server, doesn't know yet which members belong
// together, so it answers each announcement with the id of a new multi-card stream. The client
// keeps the multi-card stream of the first answer, and assigns all members to it.
//
// Each call of SendBuff sends one block over one of the members:
//
//    0  u16  number of the block: big-endian in version 1, little-endian in version 2
//    2  u8   5
//    3       data of the application
//
// The other messages contain ids of multi-card streams. Numbers are big-endian:
//
//    0  u16  types 3 and 4: the server's multi-card stream to which the member belongs; else 0
//    2  u8   type: 1 announcement of the client, 2 answer of the server, 3 the member belongs to the
//            multi-card stream of an earlier answer, 4 this is the first member
//    3  u16  the client's multi-card stream
//    5  u16  types 2 to 4: the server's new multi-card stream; otherwise 0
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
#include "rux/core/rules.h"
#include "rux/endpoint/event.h"

namespace rux {

class Opening;
class CRuxTcp;
class MultiCards;

// All functions can be called from any thread. The threads of the members call them, too.
class CMultCardTcp final : public IMultCardTcp, public std::enable_shared_from_this<CMultCardTcp> {
 public:
  CMultCardTcp(MultiCards& cards, Opening& opening, uint16_t id, uint16_t peerId);
  ~CMultCardTcp();

  // --- For applications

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
  IWaitEvent* GetWaitEvent() override { return &hasRoom_; }

  // --- For the members, which must not hold a lock during these calls

  void OnMemberConnected(CRuxTcp& stream, bool isConnected);
  void OnMemberRead(CRuxTcp& stream, std::string_view message);
  void OnMemberWritten(std::string_view message);
  void OnRoom();
  void OnGone(CRuxTcp& stream);
  // Returns whether the members must refuse data until the application has received earlier blocks.
  bool IsFull() const { return isFull_; }
  // Returns how many received bytes wait for a missing block. To count them only once, the result
  // is 0 for all members except the first.
  size_t CountHeld(const CRuxTcp& stream);

  // --- For the endpoint that has created the multi-card stream

  // Adds a stream that the client has assigned to this multi-card stream.
  void Join(CRuxTcp& stream);
  bool IsOf(uint16_t peerId);
  // Stops all events, and destroys the endpoints that AddBinding has created.
  void Leave();

 private:
  struct Member {
    std::shared_ptr<CRuxTcp> stream;
    bool isUsable = false;  // both sides know that the stream is a member, so it can carry blocks
  };
  struct Piece {
    std::string message;
    const CRuxTcp* carrier = nullptr;  // null until a member has accepted the block
    bool hasArrived = false;
  };

  std::string Number(uint16_t number) const;
  uint16_t ReadNumber(std::string_view message) const;
  void OnAnswer(CRuxTcp& stream, std::string_view message);
  void OnPiece(const CRuxTcp& stream, std::string_view message);
  bool MayWait();
  template <typename Report>
  void Tell(const Report& report);
  // These functions must be called with mutex_ locked:
  void Announce();
  void Pump();
  Member* FindFreest();
  bool MustReportEnd();
  void ForgetPieces();
  Member* Find(const CRuxTcp& stream);
  void Use(Member& member);

  MultiCards& cards_;
  const Rules& rules_;
  const uint16_t id_;
  Event hasRoom_{[this] { return MayWait(); }};
  std::atomic<bool> isFull_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  Opening* opening_;  // null after DetachFromEndpoint
  int lives_ = 0;
  std::shared_ptr<CMultCardTcp> self_;  // keeps the object alive while an application uses it
  uint16_t peerId_;                     // 0 until the peer's id is known
  bool isConnected_ = false;
  bool isInUse_ = false;               // OnMultCardBroken must follow when no member is left
  std::list<IRivaRoz*> ownEndpoints_;  // created by AddBinding, one for each network card
  int connecting_ = 0;                 // members whose attempt to connect hasn't ended
  std::list<Member> members_;

  size_t limit_ = 4 << 20;  // SendBuff returns 0 while more bytes than this haven't arrived
  size_t waiting_ = 0;      // bytes that haven't arrived at the peer
  uint16_t nextNumber_ = 0;
  uint16_t oldest_ = 0;
  uint16_t firstWaiting_ = 0;       // all blocks before this number were given to a member
  std::map<uint16_t, Piece> sent_;  // blocks from oldestUndelivered_ on, by their numbers

  uint16_t nextRead_ = 0;
  std::map<uint16_t, std::string> read_;  // blocks that the application hasn't received yet
  size_t held_ = 0;                       // total size of receivedBlocks_ in bytes
  bool isReporting_ = false;              // a thread is passing blocks to the application
};

// All multi-card streams of an endpoint, by their ids.
class MultiCards {
 public:
  MultiCards(Version version, Opening& opening) : version_(version), opening_(opening) {}

  // Creates a multi-card stream. "peerId" is the id that the client has announced, or 0 if this
  // side is the client.
  std::shared_ptr<CMultCardTcp> New(uint16_t peerId = 0);
  void Remove(uint16_t id, uint16_t peerId);
  // Handles a message that a member has received. "multiCard" is the multi-card stream of the
  // member, or null if the member doesn't belong to one yet.
  void OnRead(CRuxTcp& stream, std::shared_ptr<CMultCardTcp> card, std::string_view message);
  void Clear();

  // Announces that DestroyEndpoint will be called for "count" endpoints of members. CloseAll waits
  // until these endpoints have been destroyed.
  void ExpectEnds(size_t count);
  // Destroys an endpoint. Inside an event, this happens in the background.
  void End(IRivaRoz* endpoint);

  Version version() const { return version_; }

 private:
  std::shared_ptr<CMultCardTcp> Find(uint16_t id);

  const Version version_;
  Opening& opening_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::map<uint16_t, std::shared_ptr<CMultCardTcp>> cards_;
  uint16_t lastId_ = 0;
  size_t ending_ = 0;  // endpoints of members that are being destroyed
};

}  // namespace rux
