// One session, of either end: the roads that its messages can take, its channels, and what keeps it
// alive. It is half-open until a road leads to the other end.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "base/gate.h"
#include "uidl/kit.h"
#include "uidl/link/channels.h"
#include "uidl/link/pulse.h"
#include "uidl/link/way.h"
#include "uidl/session.h"

namespace uidl {

class Link;
class WrongPasswords;

// The device that clients open sessions to.
class LinkOwner {
 public:
  virtual bool IsServer(const Peer& peer) const = 0;
  virtual WrongPasswords& wrongPasswords() = 0;
  // Sees to a free slot for a newcomer. False when there is none to be had.
  virtual bool MakeRoom() = 0;
  virtual void OnOpen(Link& link) = 0;
  virtual void OnClose(Link& link) = 0;

 protected:
  ~LinkOwner() = default;
};

// Any thread may call. Messages and time come from the kit's thread.
class Link final : public Session, public Member, public std::enable_shared_from_this<Link> {
 public:
  static constexpr size_t kChannels = Channels::kCount;

  struct Options {
    std::chrono::seconds silence{60};  // more of it ends the session
    bool usesLan = true;               // may look for the other end's addresses at home
    bool callsAllP2p = false;          // also devices with private addresses
    bool sendsProbes = true;
  };
  // What is known of the session and its other end.
  struct Info {
    Road road = Road::kNone;
    sockaddr_in address{};  // where messages go
    sockaddr_in outside{};  // the other end's, as a relay sees it
    uint32_t sent = 0;      // messages
    uint32_t received = 0;
    uint32_t version = 0;  // of the other end's kit, and of its protocol
    uint8_t protocol = 0;
    uint8_t router = kUnknownRouter;
    uint8_t relayProtocol = 0;  // 0: there is none
  };

  // Joins the kit. A client's session has its slot from the start; a device's takes one when it
  // opens.
  static std::shared_ptr<Link> Begin(const std::shared_ptr<Kit>& kit, Role role, std::string uid,
                                     const RandomId& id, const Options& options,
                                     std::shared_ptr<void> slot,
                                     std::shared_ptr<LinkOwner> owner = nullptr);
  // A session with an id of its own.
  static RandomId NewId();
  // Leaves the kit and tells the other end.
  void Close();
  // Ends as if the other end had fallen silent. Its slot is free at once, whoever holds the session.
  void GiveWay();

  Role role() const { return name_.role; }
  const std::string& uid() const { return name_.uid; }
  const RandomId& id() const { return name_.id; }
  const Options& options() const { return options_; }
  Kit& kit() const { return *kit_; }
  Info info() const;
  // Who opens the session looks at it at once when there is news, until the session is closed.
  void SetOpener(const Member& opener);
  void WakeOpener() const;

  // ---- the way to the other end

  // It knows only 16 bits of the id.
  void SetOldPeer();
  bool hasOldPeer() const { return name_.isShort; }
  void SetPeer(uint32_t version, uint8_t protocol, uint8_t router);
  // Something was sent that opens such a road when it is answered.
  void ExpectAnswer(Road road);
  // If need be, another session goes for it: before its client hears that it can open, and when it does.
  // False when the device is full.
  bool MakeRoom();
  // The message has come over a road. The first one opens the session, if a slot is free; a better
  // one replaces the present one.
  void OpenRoad(Road road, const Message& message, const Peer& from);
  void OpenDirectRoad(const Message& message, const Peer& from);
  // A relay has begun to pass on the session's messages.
  void OnRelayStart(const Message& message, const Peer& from);
  // The session can't be had. The first reason counts.
  void Refuse(int reason);
  int refusal() const;
  bool Uses(const Carrier& carrier) const;
  bool usesCarrier() const;
  // Whether the relay has given it this id.
  bool UsesRelay(const sockaddr_in& relay, uint16_t id) const;
  bool isClosed() const;
  // Something that isn't the session's. False without such a relay.
  bool SendToTcpRelay(const Message& message) const;

  // ---- the session

  SessionStatus status() const override;
  const char* mode() const override;
  bool HasOldDevice() const override;
  uint32_t peerVersion() const override { return info().version; }
  sockaddr_in address() const override { return info().address; }
  // How long an answer may take before what was sent is sent again.
  milliseconds RetransmitTime() const;
  void AwaitPassword() override { awaitsPassword_ = true; }
  bool MayTryPassword(const std::string& login) const override;
  bool CheckPassword(const std::string& login, uint8_t channel,
                     const std::function<bool()>& ask) override;
  int silentSeconds() const;
  void Prove() { isProven_ = true; }
  // The other end has logged in, has a reliable stream or, where nobody wants a password, has sent
  // something. Before, it may be anybody.
  bool isProven() const { return isProven_ || (hasSentData_ && !awaitsPassword_); }
  void SetSilence(std::chrono::seconds silence);
  // False when the other end can't read such messages.
  bool ScrambleOnlyStarts(bool isOn);

  int ChannelOn(uint8_t channel, ChannelSink& sink) override;
  void ChannelOff(uint8_t channel) override;
  int Write(uint8_t channel, std::span<const uint8_t> message) override;
  int WriteAll(uint8_t channel, std::span<const std::span<const uint8_t>> messages) override;

  // What comes on a channel that is on and has no sink waits to be read. Channel 0 is always on.
  int TurnOn(uint8_t channel);
  int TurnOnFreeChannel();  // its number, or negative
  bool IsOn(uint8_t channel) const;
  void SetSink(uint8_t channel, std::shared_ptr<ChannelSink> sink, bool wantsIdle = false);
  // Hears at once, and whenever messages take another road.
  void SetOnRoad(std::function<void(Road road)> onRoad);
  // Called before the channels hear it.
  void SetOnEnd(std::function<void(SessionStatus status)> onEnd) override;
  // The length of the next message, of which as much is copied as fits. 0 for none with a timeout
  // of 0; negative otherwise.
  int Read(uint8_t channel, std::span<uint8_t> room, milliseconds timeout, Inbox::Letter& letter);

  // Sent until it has arrived. 0 or negative.
  int WriteReliable(uint8_t channel, std::span<const uint8_t> message);
  int DropReliable(uint8_t channel);
  bool AreReliableSent(uint8_t channel) const;

 private:
  Link(std::shared_ptr<Kit> kit, Role role, std::string uid, const RandomId& id,
       const Options& options, std::shared_ptr<void> slot, std::shared_ptr<LinkOwner> owner);

  bool Takes(const Message& message) const override { return name_.IsIn(message); }
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;

  void OnAlive(const Message& message, const Peer& from);
  void OnData(const Message& message);
  void OnReliable(const Message& message);
  void OnNewSocket() override;
  bool Reaches(const std::string& uid) const override;
  void End(SessionStatus status);
  template <class Function>
  void CallSink(uint8_t channel, Function function);

  // With mutex_ held:
  bool Send(const Message& message) const { return kit_->Send(message, way_.peer()); }
  void TellOfEnd();
  int CheckWrite(uint8_t channel) const;
  int CheckReliable() const;

  const std::shared_ptr<Kit> kit_;
  SessionName name_;
  const Options options_;
  const std::shared_ptr<LinkOwner> owner_;
  std::atomic<bool> hasSentData_ = false;
  std::atomic<bool> awaitsPassword_ = false;
  std::atomic<bool> isProven_ = false;
  base::Gate news_;  // of its road and its end: they come in calls of other members, too

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::shared_ptr<void> slot_;
  const Member* opener_ = nullptr;
  SessionStatus status_ = kInvalidSession;  // until there is a road
  bool isClosed_ = false;                   // by this side
  int refusal_ = 0;
  Way way_{name_};
  Pulse pulse_;
  Channels channels_;
  std::function<void(SessionStatus)> onEnd_;
  std::function<void(Road)> onRoad_;
};

}  // namespace uidl
