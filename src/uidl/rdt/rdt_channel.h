// A reliable stream of bytes over one channel of a session. Both peers must open the stream.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "uidl/rdt/reliable_stream.h"
#include "uidl/session.h"

namespace uidl {

// Any thread may call these functions. Received packets are handled on the endpoint's thread. Each
// RdtChannel also has its own thread, which sends heartbeats and retransmits lost packets. Errors
// are RDT_ER_ codes of rdt.h, or the SessionStatus with which the session has ended.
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

  // Waits until the peer has opened the stream, too. Returns 0, or a negative code after the
  // timeout, after an error, or soon after `stop` has become true. A timeout of 0 means no limit.
  int Open(base::milliseconds timeout, const std::atomic<bool>& stop);
  // Makes a waiting Open fail, here and at the peer. If the stream is already open, this closes it.
  void StopOpening();

  // Reads from an open stream, and waits until the buffer is full. Returns false if the stream ends
  // before that.
  bool ReadFully(std::span<uint8_t> buffer);
  // Waits for data, at most until the timeout, and reads as much as is available. Returns the
  // number of bytes, or a negative code.
  int ReadSome(std::span<uint8_t> buffer, base::milliseconds timeout);

  // Writes the data and sends it at once. Waits while too much data is unacknowledged, but in
  // callbacks of the endpoint it fails instead. Returns false if it has failed.
  bool Write(std::string_view bytes) { return Write(bytes, true) >= 0; }
  // Writes the data like the function above, and returns the number of bytes or a negative code.
  // Without `flush`, data that doesn't fill a packet waits a little for more data.
  int Write(std::string_view bytes, bool flush);
  // Sends the data that still waits to fill a packet.
  int Flush();
  // Sends at most one packet of data, ahead of all packets that wait to be sent.
  int WriteUrgent(std::string_view bytes);

  // Waits until the peer has received everything that was written, then closes the stream and
  // releases the session's channel. Returns 0, or a negative code if some data may not have
  // arrived.
  int Close();
  // Closes the stream at once, also at the peer, and releases the session's channel. Data that
  // hasn't arrived yet is lost.
  int Abort();

  // Limits how much data may be unacknowledged. Writes that would exceed the limit fail instead of
  // waiting. With -1, as at first, writes wait.
  int SetSendBufferSize(int bytes);
  // Sets how many received packets may wait for a common acknowledgement.
  int SetMaxPendingAcknowledgements(uint32_t packets);
  Status status();
  bool hasEnded();
  // Returns whether the peer has received everything that was written.
  bool hasDeliveredAll();
  uint8_t peerStreamNumber();

 private:
  void OnMessage(std::span<const uint8_t> bytes) override;
  void OnSessionEnd(SessionStatus status) override;
  void RunSendThread();
  // Wakes the threads that have waited for the latest change of the stream. mutex_ must be locked.
  void WakeWaitingThreads();
  // Unlocks mutex_, and sends the packets in the stream's outbox.
  void SendPackets(std::unique_lock<std::mutex>& lock);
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
  std::condition_variable changed_;  // notifies Run, Open and Close
  std::condition_variable readable_;
  std::condition_variable writable_;
  // Guarded by mutex_:
  rdt::ReliableStream stream_;
  int sendBufferSize_ = -1;
  rdt::Time wakeUpTime_;  // when thread_ wakes up next; 0 while it is awake

  std::thread thread_;
};

}  // namespace uidl
