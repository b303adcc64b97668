// A link implements a session, both for clients and for devices. A session is half-open until it
// has its first route to the peer.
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

// The device to which a link belongs. Links of clients have no owner.
class LinkOwner {
 public:
  // Returns whether the peer is one of the servers that the device is registered with.
  virtual bool IsServer(const Peer& peer) const = 0;
  virtual WrongPasswords& wrongPasswords() = 0;
  // Makes sure that there is a free slot for a new session. If necessary, ends another session to
  // free its slot. Returns false if no slot can be freed.
  virtual bool EnsureFreeSessionSlot() = 0;
  virtual void OnSessionOpened(Link& link) = 0;
  virtual void OnSessionClosed(Link& link) = 0;

 protected:
  ~LinkOwner() = default;
};

// All public functions are thread-safe. The endpoint's thread handles the session's messages and
// its timed work.
class Link final : public Session,
                   public MessageHandler,
                   public std::enable_shared_from_this<Link> {
 public:
  static constexpr size_t kChannelCount = Channels::kCount;

  struct Options {
    std::chrono::seconds timeout{60};  // the session ends after this time without a message
    bool usesLan = true;               // also send punch messages to the peer's local addresses
    bool countsPrivateAddressesAsP2p = false;  // report a direct route to a private address as P2P
    bool sendsProbes = true;                   // send additional packets that help hole punching
  };
  struct Info {
    RouteKind route = RouteKind::kNone;
    sockaddr_in destination{};        // where messages are sent: the peer's or a relay's address
    sockaddr_in peerPublicAddress{};  // the address that the relay has reported
    // How many messages were sent and received on all channels together. Channels that are turned
    // off don't count.
    uint32_t sentCount = 0;
    uint32_t receivedCount = 0;
    uint32_t peerVersion = 0;
    uint8_t peerProtocol = 0;
    uint8_t peerRouter = kUnknownRouter;
    uint8_t relayProtocol = 0;  // version of the relay's protocol; 0 without a relay
  };

  // Creates a session and adds it to the endpoint. A client passes the slot that it has reserved
  // for the session. A device passes null, because its sessions reserve a slot only when they open.
  static std::shared_ptr<Link> Create(const std::shared_ptr<Endpoint>& endpoint, Role role,
                                      std::string uid, const RandomId& id, const Options& options,
                                      std::shared_ptr<void> sessionSlot,
                                      std::shared_ptr<LinkOwner> owner = nullptr);
  // Returns a random id for a new session.
  static RandomId MakeRandomId();
  // Closes the session and notifies the peer.
  void Close();
  // Ends the session as if it had timed out, so that another session can use its slot.
  void EvictSession();

  Role role() const { return identity_.role; }
  const std::string& uid() const { return identity_.uid; }
  const RandomId& id() const { return identity_.id; }
  const Options& options() const { return options_; }
  Endpoint& endpoint() const { return *endpoint_; }
  Info info() const;
  // Sets the handler that runs the connection attempt for this session. WakeConnectHandler makes
  // the endpoint call this handler, for example because the session has opened or was refused.
  void SetConnectHandler(const MessageHandler& handler);
  void WakeConnectHandler() const;

  // ---- The path to the peer

  // Uses only the lowest 16 bits of the session's id from now on, because the peer is too old to
  // know the complete id.
  void UseShortSessionId();
  bool usesShortSessionId() const { return identity_.usesShortId; }
  void SetPeerInfo(uint32_t libraryVersion, uint8_t protocolVersion, uint8_t routerType);
  // Starts to measure the round-trip time. Call this function before sending a message whose answer
  // opens a route of this type.
  void StartRoundTripMeasurement(RouteKind route);
  // Makes sure that a device has a free slot for this session. If necessary, ends another session
  // to free its slot. Returns false if no slot can be freed.
  bool EnsureFreeSessionSlot();
  // Makes the session use the route over which this message has arrived, if that route is better
  // than the current one. The first route also opens the session, provided that a slot is free.
  void OpenRoute(RouteKind route, const Message& message, const Peer& from);
  // Calls OpenRoute for a message that has arrived directly, not over a relay. Whether the route
  // counts as LAN or as P2P depends on the sender's address.
  void OpenDirectRoute(const Message& message, const Peer& from);
  // Handles MSG_RLY_SESSION_START, in which a relay reports that it now forwards this session's
  // messages.
  void OpenRelayedRoute(const Message& message, const Peer& from);
  // Stores the error that explains why the session can't be opened. If this function is called
  // several times, the first error is kept.
  void SetRefusalReason(int reason);
  int refusalReason() const;
  // Returns whether messages are currently sent over this transport.
  bool UsesTransport(const MessageTransport& transport) const;
  // Returns whether messages are currently sent over a transport that isn't the endpoint's own
  // socket.
  bool BypassesEndpointSocket() const;
  // Returns whether the session uses this relay, and has this id on the relay.
  bool UsesRelay(const sockaddr_in& relay, uint16_t relaySessionId) const;
  bool isClosed() const;
  // Sends a message to the session's TCP relay. The relay handles the message itself, and doesn't
  // forward it to the peer. Returns false if the session doesn't use a TCP relay.
  bool SendToTcpRelay(const Message& message) const;

  // ---- The session

  SessionStatus status() const override;
  const char* routeName() const override;
  bool HasOldDevice() const override;
  uint32_t peerVersion() const override { return info().peerVersion; }
  sockaddr_in destination() const override { return info().destination; }
  // Returns how long to wait for an answer before sending a message again, or 0 if the round-trip
  // time isn't known.
  milliseconds RetransmissionTimeout() const;
  void RequirePassword() override { requiresPassword_ = true; }
  bool MayTryLogin(const std::string& login) const override;
  bool CheckPassword(const std::string& login, uint8_t channel,
                     const std::function<bool()>& checkPassword) override;
  int secondsWithoutMessage() const;
  void SetPeerVerified() { isPeerVerified_ = true; }
  // Returns whether the peer has proved to be a real client, for example by logging in. If the
  // device requires no password, any data from the peer is enough. A device whose slots are all in
  // use ends sessions with unverified peers.
  bool isPeerVerified() const {
    return isPeerVerified_ || (hasReceivedData_ && !requiresPassword_);
  }
  // Sets how long the session stays open while no message is received.
  void SetTimeout(std::chrono::seconds timeout);
  // Sets whether only the first 64 bytes of data messages are scrambled, which saves time. Returns
  // false if the peer can't read such messages.
  bool SetPartialScrambling(bool isOn);

  int TurnOnChannel(uint8_t channel, ChannelSink& sink) override;
  void TurnOffChannel(uint8_t channel) override;
  int Write(uint8_t channel, std::span<const uint8_t> message) override;
  int WriteAll(uint8_t channel, std::span<const std::span<const uint8_t>> messages) override;

  // Turns on a channel without a sink. Its received messages are stored until Read returns them.
  // Returns 0 or a negative error.
  int TurnOnChannel(uint8_t channel);
  // Turns on the first channel that is off, and returns its number or a negative error.
  int TurnOnFreeChannel();
  bool IsChannelOn(uint8_t channel) const;
  void SetSink(uint8_t channel, std::shared_ptr<ChannelSink> sink, bool wantsIdleCalls = false);
  // Sets a function that is called whenever the route changes. If there already is a route, the
  // function is also called now.
  void SetRouteCallback(std::function<void(RouteKind route)> callback);
  // Sets a function that is called when the session ends, before the channels' sinks are notified.
  void SetEndCallback(std::function<void(SessionStatus status)> callback) override;
  // Waits for the next message of a channel, and copies as much of it as fits into the buffer.
  // Returns the number of copied bytes or a negative error. With a timeout of 0, returns 0 if there
  // is no message.
  int Read(uint8_t channel, std::span<uint8_t> buffer, milliseconds timeout,
           ChannelInbox::ReceivedMessage& receivedMessage);

  // Queues a message, which is then sent repeatedly until the peer acknowledges it. Returns 0 or a
  // negative error.
  int WriteReliableMessage(uint8_t channel, std::span<const uint8_t> message);
  // Drops the reliable messages of a channel, except those that the peer has already acknowledged.
  // Returns 0 or a negative error.
  int DropReliableMessages(uint8_t channel);
  bool AreReliableMessagesDelivered(uint8_t channel) const;

 private:
  Link(std::shared_ptr<Endpoint> endpoint, Role role, std::string uid, const RandomId& id,
       const Options& options, std::shared_ptr<void> sessionSlot, std::shared_ptr<LinkOwner> owner);

  bool AcceptsMessage(const Message& message) const override {
    return identity_.IsMessageForSession(message);
  }
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point now) override;

  void RecordPeerActivity(const Message& message, const Peer& from);
  void DeliverData(const Message& message);
  void DeliverReliableData(const Message& message);
  void OnNewSocket() override;
  bool IsConnectedTo(const std::string& uid) const override;
  void EndSession(SessionStatus status);
  template <class Function>
  void CallSink(uint8_t channel, Function function);

  // Call these functions with mutex_ locked:
  bool Send(const Message& message) const { return endpoint_->Send(message, path_.destination()); }
  void SendCloseMessages();
  int GetWriteError(uint8_t channel) const;
  int GetReliableWriteError() const;

  const std::shared_ptr<Endpoint> endpoint_;
  SessionIdentity identity_;
  const Options options_;
  const std::shared_ptr<LinkOwner> owner_;
  std::atomic<bool> hasReceivedData_ = false;
  std::atomic<bool> requiresPassword_ = false;
  std::atomic<bool> isPeerVerified_ = false;
  // Close uses this gate to wait until routeCallback_ and endCallback_ have returned. Removing this
  // link from the endpoint isn't enough, because other message handlers can also cause these calls.
  base::Gate callbackGate_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::shared_ptr<void> slot_;
  const MessageHandler* connectHandler_ = nullptr;
  SessionStatus status_ = kInvalidSession;  // kConnected after the first route has opened
  bool isClosed_ = false;                   // true if this side has closed the session
  int refusalReason_ = 0;
  PeerPath path_{identity_};
  KeepAlive keepAlive_;
  Channels channels_;
  std::function<void(SessionStatus)> endCallback_;
  std::function<void(RouteKind)> routeCallback_;
};

}  // namespace uidl
