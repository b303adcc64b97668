// A link implements a session, for a client as well as for a device. It has the path to the peer,
// the channels, and the keep-alive. A session is half-open until there is a route to the peer.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "base/gate.h"
#include "uidl/endpoint.h"
#include "uidl/link/channels.h"
#include "uidl/link/keep_alive.h"
#include "uidl/link/peer_path.h"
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
  virtual bool EnsureFreeSlot() = 0;
  virtual void OnOpen(Link& link) = 0;
  virtual void OnClose(Link& link) = 0;

 protected:
  ~LinkOwner() = default;
};

// All public functions are thread-safe. The endpoint's thread handles messages and does the timed
// work.
class Link final : public Session,
                   public MessageHandler,
                   public std::enable_shared_from_this<Link> {
 public:
  static constexpr size_t kChannelCount = Channels::kCount;

  struct Options {
    std::chrono::seconds timeout{60};          // the session ends after this time without data
    bool usesLan = true;                       // also try the peer's local addresses
    bool countsPrivateAddressesAsP2p = false;  // report a direct route to a private address as P2P
    bool sendsProbes = true;  // send additional packets that help to get through routers
  };
  struct Info {
    RouteKind route = RouteKind::kNone;
    sockaddr_in destination{};  // the address that messages are sent to: the peer's or a relay's
    sockaddr_in peerPublicAddress{};  // the peer's public address, as the relay has announced it
    uint32_t sentCount = 0;           // number of sent messages
    uint32_t receivedCount = 0;       // number of received messages
    uint32_t peerVersion = 0;         // version of the peer's library
    uint8_t peerProtocol = 0;         // version of the peer's protocol
    uint8_t peerRouter = kUnknownRouter;
    uint8_t relayProtocol = 0;  // version of the relay's protocol; 0 without a relay
  };

  // Creates a session and adds it to the endpoint. A client reserves the slot beforehand. A device
  // passes null, and the session takes a slot when it opens.
  static std::shared_ptr<Link> Create(const std::shared_ptr<Endpoint>& endpoint, Role role,
                                      std::string uid, const RandomId& id, const Options& options,
                                      std::shared_ptr<void> slot,
                                      std::shared_ptr<LinkOwner> owner = nullptr);
  // Returns a random id for a new session.
  static RandomId MakeRandomId();
  // Closes the session and notifies the peer.
  void Close();
  // Ends the session as if the peer had timed out, to make its slot available for another session.
  void Evict();

  Role role() const { return identity_.role; }
  const std::string& uid() const { return identity_.uid; }
  const RandomId& id() const { return identity_.id; }
  const Options& options() const { return options_; }
  Endpoint& endpoint() const { return *endpoint_; }
  Info info() const;
  // Sets the handler that connects this session. It is woken whenever the state of the session
  // changes, until the session is closed.
  void SetConnectHandler(const MessageHandler& handler);
  void WakeConnectHandler() const;

  // ---- The path to the peer

  // Uses only the lowest 16 bits of the session's id from now on, for peers with an old protocol.
  void UseShortId();
  bool usesShortId() const { return identity_.usesShortId; }
  void SetPeerInfo(uint32_t version, uint8_t protocol, uint8_t router);
  // Starts to measure the round-trip time. Call this function before sending a message whose answer
  // opens a route of this type.
  void StartRoundTripMeasurement(RouteKind route);
  // Makes sure that a device has a slot for this session, if necessary by evicting another session.
  // Returns false if the device is full. Called before the client is told that it can have the
  // session, and again when the session opens.
  bool EnsureFreeSlot();
  // Switches to the route over which this message has arrived, if it is better than the present
  // one. The first route opens the session, provided that it has a slot.
  void OpenRoute(RouteKind route, const Message& message, const Peer& from);
  // Calls OpenRoute for a message that has arrived without a relay. The sender's address decides
  // whether the route counts as LAN or as P2P.
  void OpenDirectRoute(const Message& message, const Peer& from);
  // Handles the message with which a relay starts to forward this session's messages.
  void OnRelayStart(const Message& message, const Peer& from);
  // Stores why the session can't be opened. Later reasons are ignored.
  void SetRefusalReason(int reason);
  int refusalReason() const;
  // Returns whether messages are currently sent over this transport.
  bool UsesTransport(const MessageTransport& transport) const;
  // Returns whether messages are currently sent over anything but the endpoint's own socket.
  bool usesOwnTransport() const;
  // Returns whether this relay forwards the session under this id.
  bool UsesRelay(const sockaddr_in& relay, uint16_t relaySessionId) const;
  bool isClosed() const;
  // Sends the session's TCP relay a message that isn't meant for the peer. Returns false if the
  // session doesn't use a TCP relay.
  bool SendToTcpRelay(const Message& message) const;

  // ---- The session

  SessionStatus status() const override;
  const char* routeName() const override;
  bool HasOldDevice() const override;
  uint32_t peerVersion() const override { return info().peerVersion; }
  sockaddr_in destination() const override { return info().destination; }
  // Returns how long to wait for an answer before sending a message again. 0 if the round-trip time
  // isn't known.
  milliseconds RetransmissionTimeout() const;
  void RequirePassword() override { requiresPassword_ = true; }
  bool MayTryPassword(const std::string& login) const override;
  bool CheckPassword(const std::string& login, uint8_t channel,
                     const std::function<bool()>& checkPassword) override;
  int secondsWithoutData() const;
  void SetPeerVerified() { isPeerVerified_ = true; }
  // Returns whether the peer has shown that it is a real client: it has logged in, has opened a
  // reliable stream, or has sent data although no password is required. All other sessions can be
  // evicted.
  bool isPeerVerified() const {
    return isPeerVerified_ || (hasReceivedData_ && !requiresPassword_);
  }
  // Sets after how many seconds without data the session ends.
  void SetTimeout(std::chrono::seconds timeout);
  // Sets whether only the first 64 bytes of data messages are scrambled, which saves time. Returns
  // false if the peer can't read such messages.
  bool SetPartialScrambling(bool isOn);

  int TurnOnChannel(uint8_t channel, ChannelSink& sink) override;
  void TurnOffChannel(uint8_t channel) override;
  int Write(uint8_t channel, std::span<const uint8_t> message) override;
  int WriteAll(uint8_t channel, std::span<const std::span<const uint8_t>> messages) override;

  // Turns on a channel without a sink. Its messages are stored until Read returns them. Channel 0
  // is always on.
  int TurnOnChannel(uint8_t channel);
  // Turns on the first channel that is off, and returns its number or a negative error.
  int TurnOnFreeChannel();
  bool IsChannelOn(uint8_t channel) const;
  void SetSink(uint8_t channel, std::shared_ptr<ChannelSink> sink, bool wantsIdleCalls = false);
  // Calls the function now, if there is a route, and again whenever the route changes.
  void SetRouteCallback(std::function<void(RouteKind road)> callback);
  // Sets a function that is called when the session ends, before the channels' sinks are notified.
  void SetEndCallback(std::function<void(SessionStatus status)> callback) override;
  // Waits for the next message of a channel, and copies as much of it as fits into the buffer.
  // Returns the number of copied bytes or a negative error. With a timeout of 0, returns 0 if there
  // is no message.
  int Read(uint8_t channel, std::span<uint8_t> buffer, milliseconds timeout,
           ChannelInbox::ReceivedMessage& message);

  // Queues a message, which is then repeated until the peer acknowledges it. Returns 0 or a
  // negative error.
  int WriteReliable(uint8_t channel, std::span<const uint8_t> message);
  // Drops all reliable messages of a channel that the peer hasn't acknowledged yet. Returns 0 or a
  // negative error.
  int DropReliableMessages(uint8_t channel);
  bool AreReliableMessagesDelivered(uint8_t channel) const;

 private:
  Link(std::shared_ptr<Endpoint> endpoint, Role role, std::string uid, const RandomId& id,
       const Options& options, std::shared_ptr<void> slot, std::shared_ptr<LinkOwner> owner);

  bool AcceptsMessage(const Message& message) const override { return identity_.Matches(message); }
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point now) override;

  void OnMessageFromPeer(const Message& message, const Peer& from);
  void OnData(const Message& message);
  void OnReliableData(const Message& message);
  void OnNewSocket() override;
  bool IsConnectedTo(const std::string& uid) const override;
  void EndSession(SessionStatus status);
  template <class Function>
  void CallSink(uint8_t channel, Function function);

  // Call these functions with mutex_ locked:
  bool Send(const Message& message) const { return endpoint_->Send(message, path_.destination()); }
  void SendCloseMessages();
  int CheckCanWrite(uint8_t channel) const;
  int CheckCanWriteReliable() const;

  const std::shared_ptr<Endpoint> endpoint_;
  SessionIdentity identity_;
  const Options options_;
  const std::shared_ptr<LinkOwner> owner_;
  std::atomic<bool> hasReceivedData_ = false;
  std::atomic<bool> requiresPassword_ = false;
  std::atomic<bool> isPeerVerified_ = false;
  // Lets Close wait until the callbacks for routes and for the end of the session have returned.
  // RemoveHandler doesn't wait for them, because they can also run while another handler is called.
  base::Gate callbackGate_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::shared_ptr<void> slot_;
  const MessageHandler* connectHandler_ = nullptr;
  SessionStatus status_ = kInvalidSession;  // changes to kConnected with the first route
  bool isClosed_ = false;                   // this side has closed the session
  int refusalReason_ = 0;
  PeerPath path_{identity_};
  KeepAlive keepAlive_;
  Channels channels_;
  std::function<void(SessionStatus)> endCallback_;
  std::function<void(RouteKind)> routeCallback_;
};

}  // namespace uidl
