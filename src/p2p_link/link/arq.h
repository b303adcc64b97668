// Carries whole messages over datagrams, each once and in order: the KCP protocol in its message
// mode. A datagram holds one or more segments:
//
//    0  u32  the conversation
//    4  u8   kind: 81 data, 82 acknowledgement, 83 asks for the window, 84 tells it
//    5  u8   of data: how many pieces of its message follow
//    6  u16  the window: how many segments the sender has room for
//    8  u32  when it was sent, in milliseconds; an acknowledgement repeats its data's time
//   12  u32  the data's number
//   16  u32  all data below this number has arrived
//   20  u32  the length of the data, which follows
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

// Knows no socket and no thread: whoever owns it passes on datagrams and time.
class Arq {
 public:
  static constexpr size_t kHeadSize = 24;
  static constexpr size_t kPieceSize = 446;
  static constexpr size_t kWindow = 5120;
  static constexpr size_t kLargestMessage = 255 * kPieceSize;

  using Output = std::function<void(std::string_view datagram)>;

  // So many pieces may be on their way at once.
  Arq(uint32_t conversation, Output output, size_t mostFlying)
      : conversation_(conversation),
        output_(std::move(output)),
        mostFlying_(mostFlying),
        limit_(mostFlying) {}

  // The message leaves with the next Update.
  void Send(std::span<const uint8_t> message);
  // Pieces that haven't left yet, and that the peer hasn't confirmed.
  size_t queued() const { return queue_.size(); }
  size_t unconfirmed() const { return queue_.size() + flying_.size(); }

  // The peer may have begun the conversation under somebody else's address. It is real once it brings back
  // the time of something that it has got, on a clock that begins anywhere.
  void DoubtPeer() { isPeerReal_ = false; }
  bool isPeerReal() const { return isPeerReal_; }

  // Whether the datagram, which has a head, begins a conversation.
  static bool IsFirst(std::span<const uint8_t> datagram);
  void Receive(std::span<const uint8_t> datagram, base::Clock::time_point now);
  // What nobody takes is room that the peer doesn't have.
  std::optional<std::vector<uint8_t>> NextMessage();

  // Tells the peer at once what has arrived.
  void Confirm();
  // Sends what is due and returns when there is more to do.
  base::Clock::time_point Update(base::Clock::time_point now);

 private:
  using Time = base::Clock::time_point;

  struct Piece {
    std::vector<uint8_t> data;
    uint8_t following = 0;
    // Once it is flying:
    Time sent{};
    base::milliseconds patience{0};
    bool isConfirmed = false;
  };
  struct Arrived {
    std::vector<uint8_t> data;
    uint8_t following = 0;
  };
  // One of a piece's ways to the peer, as the confirmation names it.
  struct Sending {
    uint32_t time;
    uint32_t number;
    bool IsAfter(const Sending& other) const;
  };

  // Of each conversation's own clock, in milliseconds.
  uint32_t TimeOf(Time time) const;
  size_t window() const { return kWindow - std::min(kWindow, untaken_); }
  void OnConfirmed(uint32_t number, Time now);
  void OnData(uint32_t number, uint8_t following, std::span<const uint8_t> data);
  void MeasureRoundTrip(const Sending& confirmed, Time now);
  // How long a confirmation may take at the moment.
  base::milliseconds Patience() const;
  // When the piece, which isn't confirmed, counts as lost.
  Time LossOf(const Piece& piece, uint32_t number) const;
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
  std::string datagram_;  // being filled

  std::deque<Piece> queue_;
  std::deque<Piece> flying_;  // numbered from firstFlying_ on; the first one isn't confirmed
  uint32_t firstFlying_ = 0;
  uint32_t peerWindow_ = 128;  // until the peer tells its own
  Time askForWindow_{};
  double roundTrip_ = 0;  // milliseconds, smoothed, with its usual deviation
  double deviation_ = 0;
  uint32_t shortestTrip_ = UINT32_MAX;
  base::milliseconds slack_{10};  // for confirmations that are late
  Time lastConfirmation_{};
  std::optional<Sending> newest_;       // that has been confirmed, and
  base::milliseconds newestTook_{190};  // at first a guess
  SendLimit limit_;
  uint32_t firstSent_ = 0;  // its time, once something has been sent
  bool isPeerReal_ = true;

  uint32_t nextArrival_ = 0;
  std::map<uint32_t, Arrived> arrivals_;  // ahead of nextArrival_, by their numbers
  std::vector<uint8_t> message_;          // its pieces so far
  std::deque<std::vector<uint8_t>> messages_;
  size_t untaken_ = 0;                  // pieces of these
  std::vector<Sending> confirmations_;  // owed to the peer
  Time confirm_{};                      // when they leave
  bool owesWindow_ = false;
};

}  // namespace p2p_link
