// Sends messages over UDP so that each message arrives once, complete and in order. This is the KCP
// protocol in its message mode. Messages are split into fragments, and each fragment is sent in a
// data segment. A datagram contains one or more segments:
//
//    0  u32  conversation id
//    4  u8   kind: 81 data, 82 acknowledgement, 83 window request, 84 window report
//    5  u8   in a data segment: how many fragments of the same message follow
//    6  u16  window: how many more fragments the sender of this segment can receive
//    8  u32  time of sending in milliseconds; an acknowledgement repeats its data segment's time
//   12  u32  sequence number of the data segment
//   16  u32  all data segments with lower sequence numbers have been received
//   20  u32  size of the data, which follows
//
// Numbers are little-endian.
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "p2p_link/link/congestion_window.h"

namespace p2p_link {

// One conversation over the KCP protocol. The class contains no socket and no thread. Its owner
// passes in the received datagrams and the current time.
class Arq {
 public:
  static constexpr size_t kHeaderSize = 24;
  static constexpr size_t kFragmentSize = 446;
  static constexpr size_t kReceiveWindow = 5120;
  static constexpr size_t kMaxMessageSize = 255 * kFragmentSize;

  using Output = std::function<void(std::string_view datagram)>;

  // maxInFlight limits how many sent fragments can be unacknowledged at the same time.
  Arq(uint32_t conversation, Output output, size_t maxInFlight)
      : conversation_(conversation),
        output_(std::move(output)),
        maxInFlight_(maxInFlight),
        congestionWindow_(maxInFlight) {}

  // Queues the message. SendDueDatagrams sends it.
  void Send(std::span<const uint8_t> message);
  // Returns how many fragments haven't been sent yet.
  size_t queuedFragments() const { return queue_.size(); }
  // Returns how many fragments the peer hasn't acknowledged, including those that haven't been sent
  // yet.
  size_t unacknowledgedFragments() const { return queue_.size() + inFlight_.size(); }

  // Treats the peer's address as forged until the peer has acknowledged a fragment and repeated the
  // fragment's timestamp. A peer with a forged address doesn't receive the fragment and can't guess
  // the timestamp.
  void RequirePeerValidation() { isPeerValidated_ = false; }
  bool isPeerValidated() const { return isPeerValidated_; }

  // Returns whether the datagram is the first of a conversation. The datagram must be at least as
  // long as a header.
  static bool IsFirstDatagram(std::span<const uint8_t> datagram);
  void ReceiveDatagram(std::span<const uint8_t> datagram, base::Clock::time_point now);
  // Returns the next complete message, or nullopt if there is none. While the caller doesn't take
  // messages, the peer is told to send less.
  std::optional<std::vector<uint8_t>> TakeNextMessage();

  // Acknowledges everything that has been received, without the usual short delay.
  void SendAcknowledgements();
  // Sends all fragments and acknowledgements that are due. Returns when to call this function
  // again.
  base::Clock::time_point SendDueDatagrams(base::Clock::time_point now);

 private:
  using Time = base::Clock::time_point;

  struct Fragment {
    std::vector<uint8_t> data;
    uint8_t followingCount = 0;
    // Used only after the fragment has been sent:
    Time sentAt{};
    base::milliseconds timeout{0};
    bool isAcknowledged = false;
  };
  struct ReceivedFragment {
    std::vector<uint8_t> data;
    uint8_t followingCount = 0;
  };
  // One transmission of a fragment. Each time the fragment is sent again, it gets a new timestamp.
  struct Transmission {
    uint32_t timestamp;
    uint32_t number;
    bool WasSentAfter(const Transmission& other) const;
  };

  // Converts the time into milliseconds on this conversation's clock, which starts at a random
  // value.
  uint32_t ToTimestamp(Time time) const;
  size_t freeReceiveWindow() const {
    return kReceiveWindow - std::min(kReceiveWindow, undeliveredFragments_);
  }
  void MarkFragmentAcknowledged(uint32_t number, Time now);
  void StoreFragment(uint32_t number, uint8_t followingFragmentCount,
                     std::span<const uint8_t> data);
  void MeasureRoundTrip(const Transmission& acknowledged, Time now);
  // Returns how long to wait for the acknowledgement of a fragment that is sent now.
  base::milliseconds RetransmitTimeout() const;
  // Returns the time when the fragment counts as lost, unless it is acknowledged earlier.
  Time GetLossDeadline(const Fragment& fragment, uint32_t sequenceNumber) const;
  // First sends lost fragments again, and then new ones. Returns when the next fragment will count
  // as lost.
  Time SendFragments(Time now);
  void SendFragment(size_t indexInFlight, Time now);
  void AppendSegment(uint8_t kind, uint8_t followingFragmentCount, uint32_t timestamp,
                     uint32_t number, std::span<const uint8_t> data = {});
  void AppendAcknowledgements();
  void FlushDatagram();

  const uint32_t conversation_;
  const Output output_;
  const size_t maxInFlight_;
  const uint32_t clockStart_ = std::random_device{}();
  std::string pendingDatagram_;  // segments that will be sent together in the next datagram

  std::deque<Fragment> queue_;
  // Fragments that have been sent, beginning with the first that isn't acknowledged. Its number is
  // firstInFlight_.
  std::deque<Fragment> inFlight_;
  uint32_t firstInFlight_ = 0;
  // How many fragments the peer can receive. This is a guess until the peer has reported its
  // window.
  uint32_t peerWindow_ = 128;
  Time nextWindowRequest_{};
  double roundTrip_ = 0;  // average in milliseconds
  double deviation_ = 0;
  uint32_t shortestRoundTrip_ = UINT32_MAX;
  base::milliseconds timeoutMargin_{10};  // added to the round trip time to get the timeout
  Time lastAcknowledgement_{};
  // The latest transmission that the peer has acknowledged.
  std::optional<Transmission> newestAcknowledged_;
  // The round trip time of newestAcknowledged_. Until the first measurement, this is a guess.
  base::milliseconds newestRoundTrip_{190};
  CongestionWindow congestionWindow_;
  uint32_t firstTimestamp_ = 0;  // timestamp of the first fragment
  bool isPeerValidated_ = true;

  uint32_t nextExpected_ = 0;
  // Fragments that arrived out of order, by sequence number. They are kept until the missing ones
  // before them arrive.
  std::map<uint32_t, ReceivedFragment> receivedFragments_;
  std::vector<uint8_t> partialMessage_;  // the first fragments of the next message
  std::deque<std::vector<uint8_t>> completeMessages_;
  size_t undeliveredFragments_ = 0;             // number of fragments in completeMessages_
  std::vector<Transmission> acknowledgements_;  // acknowledgements that haven't been sent yet
  Time acknowledgeAt_{};
  bool mustReportWindow_ = false;
};

}  // namespace p2p_link
