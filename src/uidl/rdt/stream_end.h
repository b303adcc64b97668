// One end of a reliable stream: it finds the other end, keeps in touch with it and says when it ends.
#pragma once

#include "uidl/rdt/receiver.h"
#include "uidl/rdt/sender.h"

namespace uidl::rdt {

// Results are those of rdt.h, or how the session ended. What an end has to send waits in its outbox.
class StreamEnd {
 public:
  struct Options {
    size_t packetData = kMostData;  // bytes in a packet
    bool isOldPeer = false;         // it doesn't answer heartbeats
    uint8_t stalePeerNumber = 0;    // of an earlier stream, which may still be heard
  };
  static constexpr int kMostSilence = 120;  // heartbeats, each a second

  StreamEnd(const Options& options, Time now);
  StreamEnd(const StreamEnd&) = delete;
  StreamEnd& operator=(const StreamEnd&) = delete;

  void OnMessage(const Message& message, Time now);
  // Sends what is due, at that time.
  void Work(Time now);
  Time due() const;

  // 0, or why nothing can be written.
  int WriteError() const;
  size_t Read(std::span<uint8_t> room);
  // Delivers what was written, then ends.
  void Close(Time now);
  // Once it is over: 0 when all has arrived.
  int CloseResult() const;
  // Ends at once. The first reason counts.
  void End(int result);
  // Also one that has ended.
  void Abort();
  // At the other end, too.
  void StopOpening();

  bool isOpen() const { return isOpen_; }  // and may be over by now
  int reason() const { return reason_; }   // why it is over; 0 before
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
  bool isHeard_ = false;
  bool isAnswered_ = false;  // a heartbeat of this end
  uint8_t stalePeerNumber_;  // of the end before, which may still be heard as others before it
  uint8_t peerVersion_ = 0;
  int silence_ = 0;  // heartbeats since the other end was heard
  Time lastHeartbeat_;
  Time heartbeatSent_;  // the last one since the stream is open

  bool isClosing_ = false;
  Time endSent_;
  int endTries_ = 0;
};

}  // namespace uidl::rdt
