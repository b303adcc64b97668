// A reliable stream of bytes over one channel of a session.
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
// sends what has got lost again.
class RdtChannel final : private ChannelSink {
 public:
  RdtChannel(std::shared_ptr<Session> session, uint8_t channel);
  ~RdtChannel();  // aborts

  // Waits until the device has opened its end too. False when that takes longer than the limit or
  // the channel has ended, and soon after stop has become true.
  bool WaitUntilOpen(base::milliseconds limit, const std::atomic<bool>& stop);

  // Once it is open. Waits until the room is full. False when the channel ends before.
  bool Read(std::span<uint8_t> room);
  // Waits while the device lags far behind. False when the channel has ended.
  bool Write(std::string_view bytes);
  // Ends reading and writing at once, and tells the device.
  void Abort();

 private:
  using Time = base::Clock::time_point;
  struct Outgoing {
    rdt::Sequence sequence;
    std::string packet;
    std::optional<Time> sent = {};
    double window = 0;  // when it was sent
    enum { kInTime, kLost, kSentAgain } state = kInTime;
  };

  void OnMessage(std::span<const uint8_t> bytes) override;
  void OnEnd(SessionStatus status) override;
  void Run();

  // With mutex_ held:
  void Handle(const rdt::Message& message);
  void OnHeartbeat(const rdt::Message& message);
  void OnData(const rdt::Message& message);
  void Store(const rdt::Message& message);
  void Acknowledge(rdt::Sequence sequence, rdt::Sequence expected);
  void SendAcknowledgement();
  void SendRange();
  void OnAcknowledged(const rdt::Range& range, bool showsLoss);
  void MeasureRoundTrip(const Outgoing& outgoing, Time now);
  Time SendOutgoing(Time now);
  void UpdateWindow(Time now);
  void Send(const std::string& packet);
  void SendNotice(rdt::MsgType type) { Send(rdt::Make(type, deviceNumber_)); }
  void End();

  const std::shared_ptr<Session> session_;
  const uint8_t channel_;
  const uint8_t number_;  // of this end
  bool isOn_ = false;     // set by the constructor

  std::mutex mutex_;
  std::condition_variable changed_;
  std::condition_variable readable_;
  // Guarded by mutex_:
  bool isOpen_ = false;
  bool hasEnded_ = false;
  bool isAborted_ = false;
  bool isAnswered_ = false;   // a heartbeat of this end
  uint8_t deviceNumber_ = 0;  // of the device's end; 0: not known yet
  uint8_t deviceVersion_ = 0;
  Time heard_;

  std::string ready_;  // in order; read up to readAt_
  size_t readAt_ = 0;
  std::map<rdt::Sequence, std::string> early_;  // behind a gap
  rdt::Sequence expected_ = 0;
  rdt::Sequence lastInOrder_ = 0;
  std::optional<rdt::Range> range_;  // of early ones, to be acknowledged
  bool owesAcknowledgement_ = false;

  std::deque<Outgoing> outgoing_;
  rdt::Sequence nextSequence_ = 0;
  double window_;  // how many of them may be on their way
  double fullWindow_;
  Time windowStart_;
  std::chrono::microseconds roundTrip_{0};
  std::chrono::microseconds variance_{0};
  std::chrono::microseconds sendAgainAfter_;

  std::thread thread_;
};

}  // namespace uidl
