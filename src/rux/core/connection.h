// One side of a stream, as a state machine. Its caller passes in the received packets and the
// current time. The connection sends packets and reports events through a ConnectionOwner. It has
// no thread, socket or clock of its own.
//
// The initiator is the side that opens the stream, the responder is the other side. They connect in
// four steps, each of which is one packet:
//   1  The initiator requests a connection.
//   2  The responder answers with its clock.
//   3  The initiator returns this clock. This proves that it receives packets at its address.
//   4  The responder is now connected and confirms this. When the initiator receives the
//      confirmation, it is connected, too.
// The initiator repeats steps 1 and 3 until they are answered.
#pragma once

#include "rux/core/rate_control.h"
#include "rux/core/receive_channel.h"
#include "rux/core/route.h"
#include "rux/core/send_channel.h"

namespace rux {

// Sends the packets of a connection and is notified of its events. The connection calls these
// methods while it handles a packet or a timer. Inside these methods, the owner may call only
// SendKeepAliveIfDue and const methods of the connection.
class ConnectionOwner : public DatagramSender {
 public:
  virtual void OnConnected() = 0;
  virtual void OnConnectTimedOut() = 0;
  // The connection has ended: the peer has closed it, this side has aborted it, or nothing was
  // received for too long. In the last case, hasTimedOut is true.
  virtual void OnDisconnected(bool hasTimedOut) = 0;
  virtual void OnMessageReceived(Channel channel, std::string_view message) = 0;
  // A message of this side has arrived at the peer.
  virtual void OnMessageDelivered(Channel channel, std::string_view message) = 0;
  // The peer has acknowledged data, so the send buffer may have free space again.
  virtual void OnDataAcknowledged() = 0;
  virtual void OnKeepAlive() = 0;
  // The stream no longer uses the relay, so the endpoint can stop registering there.
  virtual void OnRelayRegistrationUnneeded(uint32_t relayKey) = 0;

 protected:
  ~ConnectionOwner() = default;
};

// The address of a relay, and the key by which the relay knows the two peers of a stream.
struct RelayRoute {
  sockaddr_in address;
  uint32_t key;
};

class Connection {
 public:
  // In the state kUnanswered, the initiator has received no answer yet. Handshake packets contain
  // the numbers of the states, so these numbers must not change.
  enum class State { kUnanswered, kConnecting, kConnected, kClosed = 4 };

  // "streamId" is the number that this side has given the stream. The meaning of "key" depends on
  // the side:
  // - For an initiator, "key" is the number of this attempt to connect, which is sent to the peer.
  // - For a responder, "key" is a secret random number. The responder adds it to the clock that it
  //   sends in step 2. A peer can then return the right clock in step 3 only if it has received
  //   step 2. The top of this file describes these steps.
  Connection(const VersionRules& rules, ConnectionOwner& owner, uint16_t streamId, uint32_t key,
             Time now);
  Connection(const Connection&) = delete;

  // Makes this side the initiator. Without this call, the connection is a responder and waits for
  // the first packet.
  void StartConnecting(const sockaddr_in& to, const std::optional<RelayRoute>& relay, Time now);

  State state() const { return state_; }
  bool isInitiator() const { return isInitiator_; }
  sockaddr_in peerAddress() const;
  const std::optional<uint32_t>& relayKey() const { return route_.relayKey; }
  const sockaddr_in& relayAddress() const { return route_.relayAddress; }
  uint16_t peerStreamId() const { return route_.peerStreamId; }

  void QueueMessage(std::string prefixedMessage, Channel channel) {
    sendChannels_[channel].QueueMessage(std::move(prefixedMessage));
  }
  void OnPacket(const Packet& packet, const sockaddr_in& from, Time now);
  void RunTimersAndSendData(Time now);
  // Sends a keep-alive packet if nothing has been sent for a while. Returns whether it was sent.
  bool SendKeepAliveIfDue(Time now);
  void Close(Time now);
  // Closes the connection because the peer has sent more data than this side can store. Then calls
  // the owner's OnDisconnected.
  void Abort(Time now);
  // Returns when the next timer or transmission is due, or Time::max() if the connection is closed.
  Time NextTaskTime() const;

  const SendChannel& sendChannel(Channel channel) const { return sendChannels_[channel]; }
  const ReceiveChannel& receiveChannel(Channel channel) const { return receiveChannels_[channel]; }
  // Returns how many bytes of memory are used by packets that arrived out of order and by
  // incomplete messages.
  size_t bufferedBytes() const {
    return receiveChannels_[kMessages].bufferedBytes() + receiveChannels_[kData].bufferedBytes();
  }
  const Traffic& traffic() const { return traffic_; }
  const RateControl& rateControl() const { return *rateControl_; }
  int64_t sendAllowanceInBytes() const { return static_cast<int64_t>(allowance_); }
  // Returns the time from which the connection timeout is counted: the start of the attempt or, if
  // the peer has answered, its first answer.
  Time connectStartTime() const { return connectStart_; }
  Time lastReceiveTime() const { return lastReceiveTime_; }

  Options options;
  bool isMultiCard = false;
  uint16_t linkType = 0, linkIndex = 0;

 private:
  bool IsFromPeer(const sockaddr_in& from) const;
  void SendHandshakeRequest(Time now);
  void OnHandshakePacket(const Packet& packet, const sockaddr_in& from);
  void OnHandshakeStep1(const Packet& packet, const HandshakeMessage& handshake,
                        const sockaddr_in& from);
  void SendHandshakeStep2(const sockaddr_in& to);
  void OnHandshakeStep3(const Packet& packet, const HandshakeMessage& handshake,
                        const sockaddr_in& from);
  void SendHandshakeAnswer(uint16_t step, HandshakeMessage handshake, const sockaddr_in& to);
  void SetRelayFromPacket(const Packet& packet, const sockaddr_in& from);
  void FinishHandshake(const Packet& packet, uint32_t echoedClock);
  void OnAck(const Packet& packet);
  void DeliverReceivedMessages(Channel channel);
  void Disconnect(bool hasTimedOut);
  void OnConnectTimeout();
  void EnterClosedState();
  void RunTimers();
  void SendAllowedData();

  ConnectionOwner& owner_;
  const uint16_t streamId_;
  const uint32_t key_;
  bool isInitiator_ = false;
  Route route_;
  // The peer's IP address, or 0 until the peer is known. Once it is known, packets from other IP
  // addresses are ignored.
  in_addr peerIp_{};
  State state_ = State::kConnecting;
  bool hasAnsweredStep1_ = false;
  uint32_t peerClock_ = 0;  // the responder's clock, which the initiator returns in step 3

  Time connectStart_;
  Time lastHandshakeRequest_, lastStep1_;
  Time lastReceiveTime_;
  Time lastPeriodicRun_;
  uint16_t keepAliveNumber_ = 1;

  Traffic traffic_;
  std::unique_ptr<RateControl> rateControl_;
  double allowance_ = 0;  // how many bytes may be sent now
  Time lastAllowanceUpdate_;
  SendChannel sendChannels_[2]{{route_, traffic_, options, kMessages},
                               {route_, traffic_, options, kData}};
  ReceiveChannel receiveChannels_[2]{{route_, options, kMessages}, {route_, options, kData}};
};

}  // namespace rux
