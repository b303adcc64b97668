// A reliable stream of bytes over one channel of a session. Both ends open theirs.
#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "uidl/rdt/rdt_message.h"
#include "uidl/session.h"

namespace uidl {

// Any thread may call. What comes is handled on the kit's thread; a thread of the channel's own
// sends heartbeats and what has got lost. The results are those of rdt.h, or how the session ended.
class RdtChannel final : private ChannelSink {
 public:
  struct Options {
    size_t packetData = rdt::kMostData;  // bytes in a packet
    bool isOldPeer = false;              // it doesn't answer heartbeats
    uint8_t stalePeerNumber = 0;         // of an earlier stream, which may still be heard
  };
  struct Status {
    int silence = 0;  // heartbeats since the other end was heard
    size_t unsent = 0;
    size_t unread = 0;
    uint16_t window = 0;
  };
  static constexpr int kMostSilence = 120;  // heartbeats, each a second

  RdtChannel(std::shared_ptr<Session> session, uint8_t channel)
      : RdtChannel(std::move(session), channel, Options()) {}
  RdtChannel(std::shared_ptr<Session> session, uint8_t channel, const Options& options);
  ~RdtChannel();  // aborts

  // Waits until the other end is open, too. A limit of 0 doesn't end. Negative when it fails, and
  // soon after stop has become true.
  int Open(base::milliseconds limit, const std::atomic<bool>& stop);
  bool WaitUntilOpen(base::milliseconds limit, const std::atomic<bool>& stop) {
    return Open(limit, stop) == 0;
  }
  // Ends an Open here and at the other end, or what has come of it.
  void StopOpening();

  // Once it is open. Waits until the room is full. False when the stream ends before.
  bool Read(std::span<uint8_t> room);
  // Whatever there is: the number of bytes, or negative.
  int ReadSome(std::span<uint8_t> room, base::milliseconds limit);

  // Waits while the other end lags far behind. False when the stream has ended.
  bool Write(std::string_view bytes) { return Write(bytes, true) >= 0; }
  // In callbacks it doesn't wait, but fails. Unless it is sent now, what doesn't fill a packet waits a little for more. The number of bytes,
  // or negative.
  int Write(std::string_view bytes, bool isSentNow);
  int Flush();
  // One packet, ahead of what waits.
  int WriteUrgent(std::string_view bytes);

  // Both leave the session's channel to others.
  // Delivers what was written, then ends.
  int Close();
  // Ends reading and writing at once, and tells the other end.
  int Abort();

  // Writes that would exceed it fail instead of waiting; negative: they wait.
  int SetSendBuffer(int bytes);
  // So many packets may wait to be acknowledged together.
  int SetHeldAcknowledgements(uint32_t packets);
  Status status();
  bool hasEnded();
  bool hasDelivered();  // everything that was written
  uint8_t peerNumber();

 private:
  using Time = base::Clock::time_point;
  using Packet = std::shared_ptr<const std::string>;
  struct Outgoing {
    Packet packet;
    size_t size;  // of its data
    Time sent = {};
    double window = 0;         // when it was sent
    bool isOutOfTurn = false;  // sent again, or urgently
    bool hasArrived = false;
  };

  void OnMessage(std::span<const uint8_t> bytes) override;
  void OnEnd(SessionStatus status) override;
  void Run();

  // With mutex_ held. What they send goes out when the lock is given up.
  void Handle(const rdt::Message& message);
  void AnswerLateEnd(const rdt::Message& message, bool isForThis);
  void OnHeartbeat(const rdt::Message& message);
  bool IsStale(uint8_t number) const;
  void ForgetPeer();
  void OnData(const rdt::Message& message);
  void Store(const rdt::Message& message);
  void Acknowledge(uint64_t number, uint64_t expected);
  void SendAcknowledgement();
  void SendRange();
  void OnAcknowledged(uint64_t first, uint64_t last, bool showsLoss);
  void MeasureRoundTrip(Time::duration time);
  void Pack(size_t least);
  void Queue(rdt::MsgType type, std::string_view data);
  void SendOutgoing(uint64_t number, Time now);
  void SendNew(Time now);
  void SendLost(uint64_t before, Time sentBefore, Time now);
  Time SendLate(Time now);
  Time SendEnd(Time now);
  std::chrono::microseconds Patience() const;
  void UpdateWindow(Time now, bool isNew);
  void Send(std::string packet) {
    toSend_.push_back(std::make_shared<std::string>(std::move(packet)));
  }
  void SendNotice(rdt::MsgType type) { Send(rdt::Make(type, peerNumber_)); }
  void End(int result);
  int WriteError() const;

  // Gives up the lock.
  void SendPackets(std::unique_lock<std::mutex>& lock);
  void LeaveChannel();

  const std::shared_ptr<Session> session_;
  const uint8_t channel_;
  const Options options_;
  const uint8_t number_;  // of this end
  const Time start_ = base::Clock::now();
  int onError_ = 0;  // set by the constructor
  std::atomic<bool> hasLeft_ = false;

  std::mutex sending_;  // taken before mutex_: several threads send, and packets keep their order
  std::mutex mutex_;
  std::condition_variable changed_;  // for the thread, and those who open and close
  std::condition_variable readable_;
  std::condition_variable writable_;
  // Guarded by mutex_:
  std::vector<Packet> toSend_;
  bool isOpen_ = false;
  int end_ = 0;             // why the stream has ended
  bool isClosing_ = false;  // delivers the rest
  Time endSent_;
  bool isHeard_ = false;
  bool isAnswered_ = false;  // a heartbeat of this end
  uint8_t peerNumber_ = 0;   // of the other end; 0: not known yet
  uint8_t stalePeerNumber_;  // of the one before, which may still be heard as others before it
  uint8_t peerVersion_ = 0;
  int silence_ = 0;     // heartbeats
  Time heartbeatSent_;  // the last one since the stream is open
  Time lastData_;

  std::string ready_;  // in order; read up to readAt_
  size_t readAt_ = 0;
  std::map<uint64_t, std::string> early_;  // behind a gap
  uint64_t expected_ = 0;
  struct Range {
    uint64_t first;
    uint64_t last;
  };
  std::optional<Range> range_;  // of early ones, to be acknowledged
  uint32_t rangeCount_ = 0;
  uint32_t owedAcknowledgements_ = 0;
  uint32_t heldAcknowledgements_ = 0;
  bool waitsForReader_ = false;  // with an acknowledgement

  Time lastWrite_;
  std::string written_;            // doesn't fill a packet yet
  std::deque<Outgoing> outgoing_;  // not yet arrived, and those behind
  uint64_t firstNumber_ = 0;       // of them
  uint64_t nextNumber_ = 0;        // of the next that is sent for the first time
  uint64_t lossSeenUpTo_ = 0;      // later ones haven't been found lost yet
  struct Sending {
    uint64_t number;
    Time time;
  };
  std::deque<Sending> outOfTurn_;  // the others were sent by their numbers
  bool hasDisorder_ = false;       // packets overtake each other, and aren't lost
  Time quietSince_;                // nothing has arrived, though something is on its way
  int quietTries_ = 0;             // to change that
  size_t onTheirWay_ = 0;
  size_t unsentBytes_ = 0;  // that haven't arrived
  int sendBuffer_ = -1;
  double window_;  // how many may be on their way
  double fullWindow_;
  Time windowStart_;
  Time windowUpdated_;
  std::chrono::microseconds roundTrip_{0};
  std::chrono::microseconds variance_{0};

  std::thread thread_;
};

}  // namespace uidl
