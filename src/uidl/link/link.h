// A link implements a session, for a client as well as for a device. It has the path to the peer,
// the channels, and the keep-alive. A session is half-open until there is a route to the peer.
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

// The device that clients open sessions with.
class LinkOwner {
 public:
  // Returns whether the peer is one of the servers that the device is registered with.
  virtual bool IsServer(const Peer& peer) const = 0;
  virtual WrongPasswords& wrongPasswords() = 0;
  // Makes sure that a new session can have a slot, if necessary by evicting another session.
  // Returns false if no slot can be freed.
  virtual bool MakeRoom() = 0;
  virtual void OnOpen(Link& link) = 0;
  virtual void OnClose(Link& link) = 0;

 protected:
  ~LinkOwner() = default;
};

// All public functions are thread-safe. The endpoint's thread handles messages and does the timed
// work.
class Link final : public Session, public Member, public std::enable_shared_from_this<Link> {
 public:
  static constexpr size_t kChannels = Channels::kCount;

  struct Options {
    std::chrono::seconds silence{60};  // the session ends after this time without data
    bool usesLan = true;               // also try the peer's local addresses
    bool callsAllP2p = false;          // report a direct route to a private address as P2P
    bool sendsProbes = true;           // send additional packets that help to get through routers
  };
  struct Info {
    Road road = Road::kNone;
    sockaddr_in address{};  // the address that messages are sent to: the peer's or a relay's
    sockaddr_in outside{};  // the peer's public address, as the relay has announced it
    uint32_t sent = 0;      // number of sent messages
    uint32_t received = 0;  // number of received messages
    uint32_t version = 0;   // version of the peer's library
    uint8_t protocol = 0;   // version of the peer's protocol
    uint8_t router = kUnknownRouter;
    uint8_t relayProtocol = 0;  // version of the relay's protocol; 0 without a relay
  };

  // Creates a session and adds it to the endpoint. A client reserves the slot beforehand. A device
  // passes null, and the session takes a slot when it opens.
  static std::shared_ptr<Link> Begin(const std::shared_ptr<Kit>& kit, Role role, std::string uid,
                                     const RandomId& id, const Options& options,
                                     std::shared_ptr<void> slot,
                                     std::shared_ptr<LinkOwner> owner = nullptr);
  // Returns a random id for a new session.
  static RandomId NewId();
  // Closes the session and notifies the peer.
  void Close();
  // Ends the session as if the peer had timed out, to make its slot available for another session.
  void GiveWay();

  Role role() const { return name_.role; }
  const std::string& uid() const { return name_.uid; }
  const RandomId& id() const { return name_.id; }
  const Options& options() const { return options_; }
  Kit& kit() const { return *kit_; }
  Info info() const;
  // Sets the handler that connects this session. It is woken whenever the state of the session
  // changes, until the session is closed.
  void SetOpener(const Member& opener);
  void WakeOpener() const;

  // ---- The path to the peer

  // Uses only the lowest 16 bits of the session's id from now on, for peers with an old protocol.
  void SetOldPeer();
  bool hasOldPeer() const { return name_.isShort; }
  void SetPeer(uint32_t version, uint8_t protocol, uint8_t router);
  // Starts to measure the round-trip time. Call this function before sending a message whose answer
  // opens a route of this type.
  void ExpectAnswer(Road road);
  // Makes sure that a device has a slot for this session, if necessary by evicting another session.
  // Returns false if the device is full. Called before the client is told that it can have the
  // session, and again when the session opens.
  bool MakeRoom();
  // Switches to the route over which this message has arrived, if it is better than the present
  // one. The first route opens the session, provided that it has a slot.
  void OpenRoad(Road road, const Message& message, const Peer& from);
  // Calls OpenRoute for a message that has arrived without a relay. The sender's address decides
  // whether the route counts as LAN or as P2P.
  void OpenDirectRoad(const Message& message, const Peer& from);
  // Handles the message with which a relay starts to forward this session's messages.
  void OnRelayStart(const Message& message, const Peer& from);
  // Stores why the session can't be opened. Later reasons are ignored.
  void Refuse(int reason);
  int refusal() const;
  // Returns whether messages are currently sent over this transport.
  bool Uses(const Carrier& carrier) const;
  // Returns whether messages are currently sent over anything but the endpoint's own socket.
  bool usesCarrier() const;
  // Returns whether this relay forwards the session under this id.
  bool UsesRelay(const sockaddr_in& relay, uint16_t id) const;
  bool isClosed() const;
  // Sends the session's TCP relay a message that isn't meant for the peer. Returns false if the
  // session doesn't use a TCP relay.
  bool SendToTcpRelay(const Message& message) const;

  // ---- The session

  SessionStatus status() const override;
  const char* mode() const override;
  bool HasOldDevice() const override;
  uint32_t peerVersion() const override { return info().version; }
  sockaddr_in address() const override { return info().address; }
  // Returns how long to wait for an answer before sending a message again. 0 if the round-trip time
  // isn't known.
  milliseconds RetransmitTime() const;
  void AwaitPassword() override { awaitsPassword_ = true; }
  bool MayTryPassword(const std::string& login) const override;
  bool CheckPassword(const std::string& login, uint8_t channel,
                     const std::function<bool()>& ask) override;
  int silentSeconds() const;
  void Prove() { isProven_ = true; }
  // Returns whether the peer has shown that it is a real client: it has logged in, has opened a
  // reliable stream, or has sent data although no password is required. All other sessions can be
  // evicted.
  bool isProven() const { return isProven_ || (hasSentData_ && !awaitsPassword_); }
  // Sets after how many seconds without data the session ends.
  void SetSilence(std::chrono::seconds silence);
  // Sets whether only the first 64 bytes of data messages are scrambled, which saves time. Returns
  // false if the peer can't read such messages.
  bool ScrambleOnlyStarts(bool isOn);

  int ChannelOn(uint8_t channel, ChannelSink& sink) override;
  void ChannelOff(uint8_t channel) override;
  int Write(uint8_t channel, std::span<const uint8_t> message) override;
  int WriteAll(uint8_t channel, std::span<const std::span<const uint8_t>> messages) override;

  // Turns on a channel without a sink. Its messages are stored until Read returns them. Channel 0
  // is always on.
  int TurnOn(uint8_t channel);
  // Turns on the first channel that is off, and returns its number or a negative error.
  int TurnOnFreeChannel();
  bool IsOn(uint8_t channel) const;
  void SetSink(uint8_t channel, std::shared_ptr<ChannelSink> sink, bool wantsIdle = false);
  // Calls the function now, if there is a route, and again whenever the route changes.
  void SetOnRoad(std::function<void(Road road)> onRoad);
  // Sets a function that is called when the session ends, before the channels' sinks are notified.
  void SetOnEnd(std::function<void(SessionStatus status)> onEnd) override;
  // Waits for the next message of a channel, and copies as much of it as fits into the buffer.
  // Returns the number of copied bytes or a negative error. With a timeout of 0, returns 0 if there
  // is no message.
  int Read(uint8_t channel, std::span<uint8_t> room, milliseconds timeout, Inbox::Letter& letter);

  // Queues a message, which is then repeated until the peer acknowledges it. Returns 0 or a
  // negative error.
  int WriteReliable(uint8_t channel, std::span<const uint8_t> message);
  // Drops all reliable messages of a channel that the peer hasn't acknowledged yet. Returns 0 or a
  // negative error.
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

  // Call these functions with mutex_ locked:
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
  // Lets Close wait until the callbacks for routes and for the end of the session have returned.
  // RemoveHandler doesn't wait for them, because they can also run while another handler is called.
  base::Gate news_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::shared_ptr<void> slot_;
  const Member* opener_ = nullptr;
  SessionStatus status_ = kInvalidSession;  // changes to kConnected with the first route
  bool isClosed_ = false;                   // this side has closed the session
  int refusal_ = 0;
  Way way_{name_};
  Pulse pulse_;
  Channels channels_;
  std::function<void(SessionStatus)> onEnd_;
  std::function<void(Road)> onRoad_;
};

}  // namespace uidl
