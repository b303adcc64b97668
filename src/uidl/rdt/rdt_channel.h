// A reliable stream of bytes over one channel of a session. Both ends open theirs.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "uidl/rdt/stream_end.h"
#include "uidl/session.h"

namespace uidl {

// Any thread may call. What comes is handled on the kit's thread; a thread of the channel's own
// sends heartbeats and what has got lost. The results are those of rdt.h, or how the session ended.
class RdtChannel final : private ChannelSink {
 public:
  using Options = rdt::StreamEnd::Options;
  struct Status {
    int silence = 0;  // heartbeats since the other end was heard
    size_t unsent = 0;
    size_t unread = 0;
    uint16_t window = 0;
  };
  static constexpr int kMostSilence = rdt::StreamEnd::kMostSilence;

  RdtChannel(std::shared_ptr<Session> session, uint8_t channel)
      : RdtChannel(std::move(session), channel, Options()) {}
  RdtChannel(std::shared_ptr<Session> session, uint8_t channel, const Options& options);
  ~RdtChannel();  // aborts

  // Waits until the other end is open, too. A limit of 0 doesn't end. Negative when it fails, and
  // soon after stop has become true.
  int Open(base::milliseconds limit, const std::atomic<bool>& stop);
  // Ends an Open here and at the other end, or what has come of it.
  void StopOpening();

  // Once it is open. Waits until the room is full. False when the stream ends before.
  bool Read(std::span<uint8_t> room);
  // Whatever there is: the number of bytes, or negative.
  int ReadSome(std::span<uint8_t> room, base::milliseconds limit);

  // Waits while the other end lags far behind, but not in callbacks. False when the stream has ended or
  // has no room.
  bool Write(std::string_view bytes) { return Write(bytes, true) >= 0; }
  // Unless it is sent now, what doesn't fill a packet waits a little for more. The number of bytes, or
  // negative: also in callbacks, in place of waiting.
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
  void OnMessage(std::span<const uint8_t> bytes) override;
  void OnEnd(SessionStatus status) override;
  void Run();
  // With mutex_ held: whoever waits for what has just happened.
  void WakeOthers();
  // Sends what the stream's end has to send, and gives up the lock.
  void SendPackets(std::unique_lock<std::mutex>& lock);
  void LeaveChannel();

  const std::shared_ptr<Session> session_;
  const uint8_t channel_;
  const size_t packetData_;
  int onError_ = 0;  // set by the constructor
  std::atomic<bool> hasLeft_ = false;

  std::mutex sending_;  // taken before mutex_: several threads send, and packets keep their order
  std::mutex mutex_;
  std::condition_variable changed_;  // for the thread, and those who open and close
  std::condition_variable readable_;
  std::condition_variable writable_;
  // Guarded by mutex_:
  rdt::StreamEnd end_;
  int sendBuffer_ = -1;
  rdt::Time wakeUp_;  // the thread's, while it sleeps

  std::thread thread_;
};

}  // namespace uidl
