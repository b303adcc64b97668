// One end of a reliable stream, without threads or sockets: opens the stream together with the
// peer, sends heartbeats and notices when the stream ends.
#pragma once

#include "uidl/rdt/receiver.h"
#include "uidl/rdt/sender.h"

namespace uidl::rdt {

// The caller passes in the received messages and the time, and sends the packets in the outbox.
// Results are RDT_ER_ codes of rdt.h, or the SessionStatus with which the session has ended.
class StreamEnd {
 public:
  struct Options {
    size_t packetData = kMostData;  // the most bytes of data in a packet
    bool isOldPeer = false;         // whether the peer doesn't answer heartbeats
    // The peer's stream number in the previous stream on this channel. Messages with this number
    // may still arrive.
    uint8_t stalePeerNumber = 0;
  };
  // After this many heartbeats, one each second, without a message from the peer, the stream ends.
  static constexpr int kMostSilence = 120;

  StreamEnd(const Options& options, Time now);
  StreamEnd(const StreamEnd&) = delete;
  StreamEnd& operator=(const StreamEnd&) = delete;

  void OnMessage(const Message& message, Time now);
  // Adds all packets to the outbox that must be sent by now. Must be called again at nextDueTime().
  void Work(Time now);
  Time due() const;

  // Returns 0, or an error code if nothing can be written to the stream.
  int WriteError() const;
  size_t Read(std::span<uint8_t> room);
  // Begins to close the stream, which ends after the peer has received everything that was written.
  void Close(Time now);
  // Returns the result of Close after the stream has ended: 0 if the peer has received everything.
  int CloseResult() const;
  // Ends the stream at once. If it has already ended, the earlier reason is kept.
  void End(int result);
  // Aborts the stream, here and at the peer. Later calls then fail with RDT_ER_ABORTED, even if the
  // stream had already ended.
  void Abort();
  // Stops opening the stream, here and at the peer. If it is already open, this ends it.
  void StopOpening();

  // Returns whether the stream has been opened. This stays true after its end.
  bool isOpen() const { return isOpen_; }
  // Returns why the stream has ended, or 0 if it hasn't.
  int reason() const { return reason_; }
  int silence() const { return silence_; }

  Outbox& outbox() { return out_; }
  Sender& sender() { return sender_; }
  Receiver& receiver() { return receiver_; }

 private:
  void Handle(const Message& message, Time now);
  void OnHeartbeat(const Message& message, Time now);
  void AnswerLateEnd(const Message& message, bool isForThis);
  bool IsStale(uint8_t number) const;
  void ForgetPeer();
  void OpenIfBothAreThere();
  void SendHeartbeat(Time now);
  void SendEnd(Time now);
  base::milliseconds period() const;

  const Options options_;
  const uint8_t number_;
  const Time start_;
  Outbox out_;
  Sender sender_;
  Receiver receiver_{out_};

  bool isOpen_ = false;
  int reason_ = 0;
  bool isHeard_ = false;     // whether a heartbeat or data of the peer has arrived
  bool isAnswered_ = false;  // whether the peer has answered a heartbeat or sent data
  // The peer's stream number in the previous stream. Messages with this number, or with the numbers
  // before it, may still arrive.
  uint8_t stalePeerNumber_;
  uint8_t peerVersion_ = 0;
  int silence_ = 0;  // heartbeats sent since the last message from the peer
  Time lastHeartbeat_;
  Time heartbeatSent_;  // when the last heartbeat was sent that can measure the round trip

  bool isClosing_ = false;
  Time endSent_;
  int endTries_ = 0;
};

}  // namespace uidl::rdt
