// One end of a stream, as a state machine: it gets packets and the time, and says what to send and
// what has happened. It knows no thread, socket or clock.
//
// Connecting takes four steps. The dialling end repeats 1 and 3 until 2 and 4 answer them. The other
// one connects, and may send more than its answers, once 3 has shown that 2 was heard.
#pragma once

#include "rux/core/rate_control.h"
#include "rux/core/receive_channel.h"
#include "rux/core/route.h"
#include "rux/core/send_channel.h"

namespace rux {

// Hears what happens to a connection, during its calls. It must not call the connection, but for ShowLife.
class ConnectionOwner : public Outlet {
 public:
  virtual void OnConnected() = 0;
  virtual void OnTimedOut() = 0;  // before it was connected
  virtual void OnBroken(bool isSilent) = 0;
  virtual void OnRead(Channel channel, std::string_view message) = 0;
  virtual void OnWritten(Channel channel, std::string_view message) = 0;  // the other end has it
  virtual void OnRoom() = 0;                                              // data has arrived there
  virtual void OnTick() = 0;  // a sign of life without data
  // The stream doesn't need its relay's registration any more.
  virtual void OnRelayDone(uint32_t key) = 0;

 protected:
  ~ConnectionOwner() = default;
};

struct Relay {
  sockaddr_in address;
  uint32_t key;
};

class Connection {
 public:
  enum class State { kDialling, kConnecting, kConnected, kOver = 4 };

  // The id is the own end's number of the stream. The dialling end tells its key; the answering one
  // hides its clock with a secret one.
  Connection(const Rules& rules, ConnectionOwner& owner, uint16_t id, uint32_t key, Time now);
  Connection(const Connection&) = delete;

  // Without either it is the end that answers.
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
  // When nothing has been sent for a while, the other end hears that this one is there. Returns whether it
  // does.
  bool ShowLife(Time now);
  void Close(Time now);
  // The other end sends what can't be taken.
  void Refuse(Time now);
  // When OnTime is due; Time::max() when it is over.
  Time NextTime() const;

  const SendChannel& sending(Channel channel) const { return sending_[channel]; }
  const ReceiveChannel& receiving(Channel channel) const { return receiving_[channel]; }
  // Room of what has come and waits for more.
  size_t held() const { return receiving_[kMessages].held() + receiving_[kData].held(); }
  const Traffic& traffic() const { return traffic_; }
  const RateControl& rate() const { return *rate_; }
  int64_t allowance() const { return static_cast<int64_t>(allowance_); }
  Time start() const { return start_; }  // of dialling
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
  in_addr source_{};  // where the other end's datagrams come from, once connected
  State state_ = State::kConnecting;
  bool hasAnswered_ = false;  // a first step
  uint32_t peerClock_ = 0;    // in the latest second step

  Time start_;
  Time lastHello_, lastFirstStep_;
  Time lastReceive_;
  Time lastSupervision_;
  uint16_t tick_ = 1;

  Traffic traffic_;
  std::unique_ptr<RateControl> rate_;
  double allowance_ = 0;  // bytes that may be sent now
  Time lastPump_;
  SendChannel sending_[2]{{route_, traffic_, options, kMessages},
                          {route_, traffic_, options, kData}};
  ReceiveChannel receiving_[2]{{route_, options, kMessages}, {route_, options, kData}};
};

}  // namespace rux
