// One end of a reliable stream, as a state machine without threads or sockets.
#pragma once

#include "uidl/rdt/receiver.h"
#include "uidl/rdt/sender.h"

namespace uidl::rdt {

// Opens a reliable stream together with the peer, sends heartbeats, and detects when the stream has
// ended. The caller sends the packets that this class puts into the outbox. Errors are RDT_ER_
// codes of rdt.h, or the SessionStatus with which the session has ended.
class ReliableStream {
 public:
  struct Options {
    size_t packetDataSize = kMaxDataSize;  // the maximum number of data bytes in a packet
    bool isOldPeer = false;                // an old peer may not answer heartbeats
    // The number that the peer gave to the previous stream on this channel, or 0 if there was none.
    // Late messages with this number may still arrive.
    uint8_t previousPeerStreamNumber = 0;
  };
  // A heartbeat is sent each second. The stream ends when more than this many heartbeats were sent
  // without receiving a message from the peer.
  static constexpr int kMaxMissedHeartbeats = 120;

  ReliableStream(const Options& options, Time now);
  ReliableStream(const ReliableStream&) = delete;
  ReliableStream& operator=(const ReliableStream&) = delete;

  void OnMessage(const Message& message, Time now);
  // Puts all packets that are due into the outbox. Must be called again at nextDueTime().
  void SendDuePackets(Time now);
  Time nextDueTime() const;

  // Returns 0 if data can be written to the stream, otherwise an error code.
  int GetWriteError() const;
  size_t Read(std::span<uint8_t> buffer);
  // Begins to close the stream. The stream ends when the peer has received everything that was
  // written.
  void Close(Time now);
  // Returns 0 if the peer has received everything that was written, otherwise an error code. Call
  // this function after the stream has ended.
  int GetDeliveryError() const;
  // Ends the stream immediately. If it has already ended, the earlier reason is kept.
  void EndStream(int reason);
  // Aborts the stream on both sides. All later calls fail with RDT_ER_ABORTED, even if the stream
  // had already ended for another reason.
  void AbortStream();
  // Stops opening the stream, on both sides. If it is already open, ends it.
  void StopOpeningStream();

  // Returns whether the stream was opened. This stays true after the stream has ended.
  bool isOpen() const { return isOpen_; }
  // Returns why the stream has ended, or 0 if it hasn't.
  int endReason() const { return endReason_; }
  int missedHeartbeats() const { return missedHeartbeats_; }

  Outbox& outbox() { return out_; }
  Sender& sender() { return sender_; }
  Receiver& receiver() { return receiver_; }

 private:
  void HandleMessage(const Message& message, Time now);
  void AnswerHeartbeat(const Message& message, Time now);
  void AnswerRepeatedFin(const Message& message, bool isFinOfThisStream);
  bool IsFromEarlierStream(uint8_t streamNumber) const;
  void ForgetPeer();
  void OpenIfPeerIsReady();
  void SendHeartbeat(Time now);
  void SendFinIfDue(Time now);
  base::milliseconds heartbeatInterval() const;

  const Options options_;
  const uint8_t streamNumber_;
  const Time startTime_;
  Outbox out_;
  Sender sender_;
  Receiver receiver_{out_};

  bool isOpen_ = false;
  int endReason_ = 0;
  bool hasReceivedFromPeer_ = false;  // whether a heartbeat or data has arrived from the peer
  bool hasPeerAnswered_ = false;      // whether the peer has answered a heartbeat or sent data
  // The number that the peer gave to the previous stream, or 0 if there was none. Late messages
  // with this number, or with slightly lower numbers, may still arrive.
  uint8_t previousPeerStreamNumber_;
  uint8_t peerVersion_ = 0;
  int missedHeartbeats_ = 0;  // heartbeats sent since the last message from the peer
  Time lastHeartbeat_;
  // When the last heartbeat was sent, to measure the round trip. 0 until the stream is open.
  Time measuredHeartbeat_;

  bool isClosing_ = false;
  Time finSentAt_;
  int finTries_ = 0;
};

}  // namespace uidl::rdt
