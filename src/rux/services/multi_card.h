// One stream over several others, each of which leaves by a network card of its own.
//
// The dialling end connects all members and announces itself on each; the other end answers on each,
// and learns which of them belong together. Messages are data of the members:
//
//   0  u16  of a piece, its number: big-endian in version 1, little-endian in version 2; else below
//   2  u8   type
//   3       of a piece (5), the application's data
//
//   type                    0             3              5  (all u16, big-endian)
//   1 announcement          0             dialler's id   0
//   2 answer                0             dialler's id   new id
//   3 belongs to another    that one's id dialler's id   new id, which ends
//   4 is the first          new id        dialler's id   new id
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

// Any thread may call it; its members' workers do as well.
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

  // --- For its members, without their locks

  void OnMemberConnected(CRuxTcp& stream, bool isConnected);
  void OnMemberRead(CRuxTcp& stream, std::string_view message);
  void OnMemberWritten(std::string_view message);
  void OnRoom();
  void OnGone(CRuxTcp& stream);
  // Whether members have to refuse data until the application has read on.
  bool IsFull() const { return isFull_; }
  // Bytes of pieces that wait for others, if this member answers for them.
  size_t CountHeld(const CRuxTcp& stream);

  // --- For the endpoint that has made it

  // The dialling end has chosen this stream as a member.
  void Join(CRuxTcp& stream);
  bool IsOf(uint16_t peerId);
  // Ends the members' own endpoints, and with them all events.
  void Leave();

 private:
  struct Member {
    std::shared_ptr<CRuxTcp> stream;
    bool isUsable = false;
  };
  struct Piece {
    std::string message;
    const CRuxTcp* carrier = nullptr;  // who has it; none: nobody yet
    bool hasArrived = false;
  };

  std::string Number(uint16_t number) const;
  uint16_t ReadNumber(std::string_view message) const;
  void OnAnswer(CRuxTcp& stream, std::string_view message);
  void OnPiece(const CRuxTcp& stream, std::string_view message);
  bool MayWait();
  template <typename Report>
  void Tell(const Report& report);
  // With mutex_ held:
  void Announce();
  void Pump();
  Member* FindFreest();
  bool MustReportEnd();
  void ForgetPieces();
  Member* Find(const CRuxTcp& stream);
  void Use(Member& member);  // for pieces, from now on

  MultiCards& cards_;
  const Rules& rules_;
  const uint16_t id_;
  Event hasRoom_{[this] { return MayWait(); }};
  std::atomic<bool> isFull_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  Opening* opening_;  // null once it ends
  int lives_ = 0;
  std::shared_ptr<CMultCardTcp> self_;  // while an application holds it
  uint16_t peerId_;                     // 0: not known yet
  bool isConnected_ = false;
  bool isInUse_ = false;               // and the application will hear when no member is left
  std::list<IRivaRoz*> ownEndpoints_;  // of the dialling end, one for each member
  int connecting_ = 0;
  std::list<Member> members_;

  size_t limit_ = 4 << 20;  // bytes of pieces that haven't arrived
  size_t waiting_ = 0;
  uint16_t nextNumber_ = 0;
  uint16_t oldest_ = 0;
  uint16_t firstWaiting_ = 0;       // for a member; all before it have one
  std::map<uint16_t, Piece> sent_;  // from oldest_ on

  uint16_t nextRead_ = 0;
  std::map<uint16_t, std::string> read_;
  size_t held_ = 0;           // bytes of these
  bool isReporting_ = false;  // a thread hands pieces to the application
};

// Those of an endpoint, by their ids.
class MultiCards {
 public:
  MultiCards(Version version, Opening& opening) : version_(version), opening_(opening) {}

  // The other end's id is known of those that it has announced.
  std::shared_ptr<CMultCardTcp> New(uint16_t peerId = 0);
  void Remove(uint16_t id, uint16_t peerId);
  // A member of a multi-card stream has received a message. The card is null before the first one.
  void OnRead(CRuxTcp& stream, std::shared_ptr<CMultCardTcp> card, std::string_view message);
  void Clear();

  // Clear waits until so many endpoints of members have ended, which may happen in the background.
  void ExpectEnds(size_t count);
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
  size_t ending_ = 0;  // endpoints of members
};

}  // namespace rux
