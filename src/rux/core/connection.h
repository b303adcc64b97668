// One side of a stream, as a state machine. Its caller passes in the received packets and the
// current time. The connection sends packets and reports events through a ConnectionOwner. It has
// no thread, socket or clock of its own.
//
// The initiator is the side that opens the stream, the responder is the other side. They connect in
// four steps, each of which is one packet:
//   1  The initiator asks for a connection.
//   2  The responder answers with its clock.
//   3  The initiator returns this clock. This proves that it receives packets at its address.
//   4  The responder confirms. It is now connected, and the initiator is when it gets this packet.
// The initiator repeats steps 1 and 3 until they are answered.
#pragma once

#include "rux/core/rate_control.h"
#include "rux/core/receive_channel.h"
#include "rux/core/route.h"
#include "rux/core/send_channel.h"

namespace rux {

// Sends the packets of a connection and is notified of its events. The connection calls these
// methods from within its own methods. They may call only SendKeepAliveIfDue and const methods of
// the connection.
class ConnectionOwner : public Outlet {
 public:
  virtual void OnConnected() = 0;
  virtual void OnTimedOut() = 0;
  // The connection has ended: the peer has closed it, this side has aborted it, or nothing was
  // received for too long. In the last case, hasTimedOut is true.
  virtual void OnBroken(bool isSilent) = 0;
  virtual void OnRead(Channel channel, std::string_view message) = 0;
  // A message of this side has arrived at the peer.
  virtual void OnWritten(Channel channel, std::string_view message) = 0;
  // The peer has acknowledged data, so the stream may accept more.
  virtual void OnRoom() = 0;
  virtual void OnTick() = 0;
  // The endpoint no longer needs to register at the relay for this stream.
  virtual void OnRelayDone(uint32_t key) = 0;

 protected:
  ~ConnectionOwner() = default;
};

// The address of a relay, and the key by which the relay knows the two peers of a stream.
struct Relay {
  sockaddr_in address;
  uint32_t key;
};

class Connection {
 public:
  // In the state kUnanswered, the initiator has received no answer yet. Peers see these numbers in
  // handshake packets.
  enum class State { kDialling, kConnecting, kConnected, kOver = 4 };

  // "streamId" is this side's number of the stream. An initiator sends "key" as the number of its
  // attempt to connect. A responder keeps "key" secret and adds it to the clock that it sends in
  // step 2, so that nobody can guess this clock.
  Connection(const Rules& rules, ConnectionOwner& owner, uint16_t id, uint32_t key, Time now);
  Connection(const Connection&) = delete;

  // Makes this side the initiator. Without this call, the connection is a responder and waits for
  // the first packet.
  void Dial(const sockaddr_in& to, const std::optional<Relay>& relay, Time now);

  State state() const { return state_; }
  bool isDialling() const { return isDialling_; }
  sockaddr_in peer() const;
  const std::optional<uint32_t>& relayKey() const { return route_.relayKey; }
  const sockaddr_in& relay() const { return route_.relay; }
  uint16_t peerId() const { return route_.stream; }

  void Queue(std::string frame, Channel channel) { sending_[channel].Queue(std::move(frame)); }
  void OnPacket(const Packet& packet, const sockaddr_in& from, Time now);
  void OnTime(Time now);
  // Sends a keep-alive packet if nothing has been sent for a while. Returns whether it was sent.
  bool ShowLife(Time now);
  void Close(Time now);
  // Closes the connection because the peer sends data that can't be accepted, and reports this to
  // the owner.
  void Refuse(Time now);
  // Returns when RunDueTasks must be called next, or Time::max() if the connection is closed.
  Time NextTime() const;

  const SendChannel& sending(Channel channel) const { return sending_[channel]; }
  const ReceiveChannel& receiving(Channel channel) const { return receiving_[channel]; }
  // Returns the memory used by packets that wait for an earlier packet, and by incomplete messages.
  size_t held() const { return receiving_[kMessages].held() + receiving_[kData].held(); }
  const Traffic& traffic() const { return traffic_; }
  const RateControl& rate() const { return *rate_; }
  int64_t allowance() const { return static_cast<int64_t>(allowance_); }
  // Returns the start of the time limit for connecting, which begins again with the first answer.
  Time start() const { return start_; }
  Time lastReceive() const { return lastReceive_; }

  Options options;
  bool isMultiCard = false;
  uint16_t linkType = 0, linkIndex = 0;

 private:
  bool IsFromPeer(const sockaddr_in& from) const;
  void SendHello(Time now);
  void OnHello(const Packet& packet, const sockaddr_in& from);
  void OnFirstStep(const Packet& packet, const Hello& hello, const sockaddr_in& from);
  void TellClock(const sockaddr_in& to);
  void OnThirdStep(const Packet& packet, const Hello& hello, const sockaddr_in& from);
  void Answer(uint16_t step, Hello hello, const sockaddr_in& to);
  void TakeRelay(const Packet& packet, const sockaddr_in& from);
  void Connect(const Packet& packet, uint32_t ownClock);
  void OnAck(const Packet& packet);
  void DeliverRead(Channel channel);
  void Break(bool isSilent);
  void GiveUp();
  void End();
  void Supervise();
  void Pump();

  ConnectionOwner& owner_;
  const uint16_t id_;
  const uint32_t key_;
  bool isDialling_ = false;
  Route route_;
  // Once the peer is known, packets from other IP addresses are ignored.
  in_addr source_{};
  State state_ = State::kConnecting;
  bool hasAnswered_ = false;
  uint32_t peerClock_ = 0;  // the responder's clock, which the initiator returns in step 3

  Time start_;
  Time lastHello_, lastFirstStep_;
  Time lastReceive_;
  Time lastSupervision_;
  uint16_t tick_ = 1;

  Traffic traffic_;
  std::unique_ptr<RateControl> rate_;
  double allowance_ = 0;  // how many bytes may be sent now
  Time lastPump_;
  SendChannel sending_[2]{{route_, traffic_, options, kMessages},
                          {route_, traffic_, options, kData}};
  ReceiveChannel receiving_[2]{{route_, options, kMessages}, {route_, options, kData}};
};

}  // namespace rux
