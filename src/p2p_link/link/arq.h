// Sends messages over UDP so that each arrives once, complete and in order. This is the KCP
// protocol in its message mode. Messages are split into fragments. A datagram contains one or more
// segments:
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
#include "p2p_link/link/send_limit.h"

namespace p2p_link {

// One conversation over the KCP protocol. The class contains no socket and no thread. Its owner
// passes in the received datagrams and the current time.
class Arq {
 public:
  static constexpr size_t kHeadSize = 24;
  static constexpr size_t kPieceSize = 446;
  static constexpr size_t kWindow = 5120;
  static constexpr size_t kLargestMessage = 255 * kPieceSize;

  using Output = std::function<void(std::string_view datagram)>;

  // Allows at most maxInFlight fragments that the peer hasn't acknowledged yet.
  Arq(uint32_t conversation, Output output, size_t mostFlying)
      : conversation_(conversation),
        output_(std::move(output)),
        mostFlying_(mostFlying),
        limit_(mostFlying) {}

  // Queues the message. The next call of SendDueDatagrams() sends it.
  void Send(std::span<const uint8_t> message);
  // Return how many fragments haven't been sent yet, and how many the peer hasn't acknowledged.
  size_t queued() const { return queue_.size(); }
  size_t unconfirmed() const { return queue_.size() + flying_.size(); }

  // Treats the peer's address as possibly forged until the peer acknowledges a fragment and returns
  // its time of sending. That time can't be guessed, because each conversation's clock starts at a
  // random value.
  void DoubtPeer() { isPeerReal_ = false; }
  bool isPeerReal() const { return isPeerReal_; }

  // Returns whether the datagram begins a conversation. The datagram must contain at least a
  // header.
  static bool IsFirst(std::span<const uint8_t> datagram);
  void Receive(std::span<const uint8_t> datagram, base::Clock::time_point now);
  // Returns the next complete message, or nullopt. The window shrinks while messages aren't taken.
  std::optional<std::vector<uint8_t>> NextMessage();

  // Acknowledges everything that has been received, without the usual short delay.
  void Confirm();
  // Sends everything that is due. Returns when to call this function again.
  base::Clock::time_point Update(base::Clock::time_point now);

 private:
  using Time = base::Clock::time_point;

  struct Piece {
    std::vector<uint8_t> data;
    uint8_t following = 0;
    // Set once the fragment has been sent:
    Time sent{};
    base::milliseconds patience{0};
    bool isConfirmed = false;
  };
  struct Arrived {
    std::vector<uint8_t> data;
    uint8_t following = 0;
  };
  // One transmission of a fragment. A fragment that is sent again has a new timestamp.
  struct Sending {
    uint32_t time;
    uint32_t number;
    bool IsAfter(const Sending& other) const;
  };

  // Returns the time in milliseconds, on this conversation's own clock.
  uint32_t TimeOf(Time time) const;
  size_t window() const { return kWindow - std::min(kWindow, untaken_); }
  void OnConfirmed(uint32_t number, Time now);
  void OnData(uint32_t number, uint8_t following, std::span<const uint8_t> data);
  void MeasureRoundTrip(const Sending& confirmed, Time now);
  // Returns how long to wait for the acknowledgement of a fragment that is sent now.
  base::milliseconds Patience() const;
  // Returns when an unacknowledged fragment counts as lost.
  Time LossOf(const Piece& piece, uint32_t number) const;
  // Sends lost fragments again and then new ones. Returns when the next fragment will count as
  // lost.
  Time SendPieces(Time now);
  void SendPiece(size_t index, Time now);
  void AppendSegment(uint8_t kind, uint8_t following, uint32_t time, uint32_t number,
                     std::span<const uint8_t> data = {});
  void AppendConfirmations();
  void Flush();

  const uint32_t conversation_;
  const Output output_;
  const size_t mostFlying_;
  const uint32_t clockStart_ = std::random_device{}();
  std::string datagram_;  // the datagram that is being filled

  std::deque<Piece> queue_;
  // Sent fragments. The first one has the number firstInFlight_ and isn't acknowledged.
  std::deque<Piece> flying_;
  uint32_t firstFlying_ = 0;
  uint32_t peerWindow_ = 128;  // fragments that the peer can receive; 128 until the peer reports it
  Time askForWindow_{};
  double roundTrip_ = 0;  // average in milliseconds
  double deviation_ = 0;
  uint32_t shortestTrip_ = UINT32_MAX;
  base::milliseconds slack_{10};  // added to the round trip time
  Time lastConfirmation_{};
  // The latest transmission that the peer has acknowledged, and how long the acknowledgement took.
  // The initial time is an estimate.
  std::optional<Sending> newest_;
  base::milliseconds newestTook_{190};
  SendLimit limit_;
  uint32_t firstSent_ = 0;  // timestamp of the first fragment
  bool isPeerReal_ = true;

  uint32_t nextArrival_ = 0;
  // Fragments that arrived before an earlier one, by sequence number.
  std::map<uint32_t, Arrived> arrivals_;
  std::vector<uint8_t> message_;  // the received part of the next message
  std::deque<std::vector<uint8_t>> messages_;
  size_t untaken_ = 0;                  // number of fragments in completeMessages_
  std::vector<Sending> confirmations_;  // acknowledgements that haven't been sent yet
  Time confirm_{};                      // when to send acknowledgements_
  bool owesWindow_ = false;
};

}  // namespace p2p_link
