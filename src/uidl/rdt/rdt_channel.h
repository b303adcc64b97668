// A reliable stream of bytes over one channel of a session. Both peers must open the stream.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "uidl/rdt/reliable_stream.h"
#include "uidl/session.h"

namespace uidl {

// All public functions are thread-safe. Each RdtChannel has its own thread, which sends heartbeats
// and retransmits lost packets. Errors are RDT_ER_ codes of rdt.h, or the SessionStatus with which
// the session has ended.
class RdtChannel final : private ChannelSink {
 public:
  using Options = rdt::ReliableStream::Options;
  struct Status {
    int missedHeartbeats = 0;  // heartbeats sent since the last message from the peer
    size_t unacknowledgedBytes = 0;
    size_t unreadBytes = 0;
    uint16_t window = 0;
  };
  static constexpr int kMaxMissedHeartbeats = rdt::ReliableStream::kMaxMissedHeartbeats;

  RdtChannel(std::shared_ptr<Session> session, uint8_t channel)
      : RdtChannel(std::move(session), channel, Options()) {}
  RdtChannel(std::shared_ptr<Session> session, uint8_t channel, const Options& options);
  ~RdtChannel();  // aborts the stream

  // Waits until the peer has opened the stream, too. Returns 0, or a negative code on timeout, on
  // an error, or soon after `stop` becomes true. A timeout of 0 means no limit.
  int Open(base::milliseconds timeout, const std::atomic<bool>& stop);
  // Makes a waiting Open fail, on both sides. If the stream is already open, closes it.
  void StopOpeningStream();

  // Waits until the buffer is filled with data from the peer. Returns false if the stream ends
  // before that.
  bool ReadFully(std::span<uint8_t> buffer);
  // Waits for data until the timeout, and reads as much as is available. Returns the number of
  // bytes, or a negative code.
  int ReadSome(std::span<uint8_t> buffer, base::milliseconds timeout);

  // Sends all of the data now, even if it doesn't fill a packet. Waits while too much earlier data
  // is unacknowledged, but fails instead in callbacks of the endpoint, which must not wait.
  bool Write(std::string_view bytes) { return Write(bytes, true) >= 0; }
  // Writes the data, and returns the number of bytes or a negative code. If `flush` is true, sends
  // all of it immediately. Otherwise, data that doesn't fill a packet waits a little for more data.
  int Write(std::string_view bytes, bool flush);
  // Sends the data that is still waiting to fill a packet.
  int Flush();
  // Sends the data in one packet, before all packets that are waiting to be sent. Fails if the data
  // is too long for one packet.
  int WriteUrgent(std::string_view bytes);

  // Waits until the peer has received everything that was written, then closes the stream and
  // releases the session's channel. Returns 0, or a negative code if some data may not have
  // arrived.
  int Close();
  // Closes the stream immediately, on both sides, and releases the session's channel. Data that
  // hasn't arrived yet is lost.
  int AbortStream();

  // Sets how many bytes may be unacknowledged. Writing more than that fails. With the default, -1,
  // writing doesn't fail, but waits until the peer has acknowledged enough data.
  int SetSendBufferSize(int bytes);
  // Sets how many received packets may wait before they are acknowledged together.
  int SetMaxPendingAcknowledgements(uint32_t packets);
  Status status();
  bool hasEnded();
  // Returns whether the peer has received everything that was written.
  bool hasDeliveredAllData();
  uint8_t peerStreamNumber();

 private:
  void OnMessage(std::span<const uint8_t> bytes) override;
  void OnSessionEnd(SessionStatus status) override;
  void SendPacketsUntilStopped();
  // Wakes the threads that can continue after a change of the stream, for example because data has
  // arrived. mutex_ must be locked.
  void WakeWaitingThreads();
  // Unlocks mutex_, then sends the packets in the stream's outbox.
  void SendPacketsAfterUnlocking(std::unique_lock<std::mutex>& lock);
  void ReleaseChannel();

  const std::shared_ptr<Session> session_;
  const uint8_t channel_;
  const size_t packetDataSize_;
  int startError_ = 0;  // why the constructor has failed, or 0
  std::atomic<bool> hasReleasedChannel_ = false;

  // Locked while packets are sent, so that packets from several threads keep their order. Must be
  // locked before mutex_.
  std::mutex sendMutex_;
  std::mutex mutex_;
  std::condition_variable changed_;  // wakes thread_, Open and Close
  std::condition_variable readable_;
  std::condition_variable writable_;
  // Guarded by mutex_:
  rdt::ReliableStream stream_;
  int sendBufferSize_ = -1;
  rdt::Time wakeUpTime_;  // when thread_ will wake up; 0 while it is awake

  std::thread thread_;
};

}  // namespace uidl
