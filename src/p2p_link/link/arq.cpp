#include "p2p_link/link/arq.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"

namespace p2p_link {
namespace {

using base::Clock;
using base::milliseconds;
using base::ReadLittle32;

enum Kind : uint8_t { kData = 81, kConfirmation = 82, kAskWindow = 83, kTellWindow = 84 };

constexpr size_t kLargestDatagram = Arq::kHeadSize + Arq::kPieceSize;
constexpr size_t kLargestArrival = 1024 * 1024;
constexpr milliseconds kConfirmAfter{10};  // to collect many acknowledgements in one datagram
constexpr milliseconds kLeastPatience{30};
constexpr milliseconds kMostPatience{3000};
constexpr milliseconds kAskInterval{500};

size_t CountPieces(size_t size) {
  return std::max<size_t>(1, (size + Arq::kPieceSize - 1) / Arq::kPieceSize);
}

}  // namespace

uint32_t Arq::TimeOf(Time time) const {
  const auto ms = std::chrono::duration_cast<milliseconds>(time.time_since_epoch()).count();
  return clockStart_ + static_cast<uint32_t>(ms);
}

void Arq::Send(std::span<const uint8_t> message) {
  const size_t count = CountPieces(message.size());
  for (size_t i = 0; i < count; ++i) {
    const auto data = message.subspan(i * kPieceSize);
    const auto piece = data.first(std::min(data.size(), kPieceSize));
    queue_.push_back(
        {.data = {piece.begin(), piece.end()}, .following = static_cast<uint8_t>(count - 1 - i)});
  }
}

bool Arq::IsFirst(std::span<const uint8_t> datagram) {
  const uint32_t number = ReadLittle32(&datagram[12]);
  const uint32_t arrived = ReadLittle32(&datagram[16]);
  return datagram[4] == kData && number == 0 && arrived == 0;
}

void Arq::Receive(std::span<const uint8_t> datagram, Clock::time_point now) {
  while (datagram.size() >= kHeadSize && ReadLittle32(datagram.data()) == conversation_) {
    const uint8_t* head = datagram.data();
    const uint32_t time = ReadLittle32(head + 8);
    const uint32_t number = ReadLittle32(head + 12);
    const uint32_t length = ReadLittle32(head + 20);
    if (length > datagram.size() - kHeadSize) break;

    peerWindow_ = head[6] | head[7] << 8;
    const uint32_t arrived = ReadLittle32(head + 16) - firstFlying_;
    // Until the peer's address is validated, only acknowledgements with a correct timestamp count.
    for (uint32_t i = 0; isPeerReal_ && arrived <= flying_.size() && i < arrived; ++i) {
      OnConfirmed(firstFlying_ + i, now);
    }
    switch (head[4]) {
      case kData:
        if (untaken_ >= 2 * kWindow) break;  // the peer ignores the window
        if (confirmations_.empty()) confirm_ = now + kConfirmAfter;
        OnData(number, head[5], datagram.subspan(kHeadSize, length));
        if (static_cast<int32_t>(number - nextArrival_) < static_cast<int32_t>(kWindow)) {
          confirmations_.push_back({time, number});
        }
        break;
      case kConfirmation:
        // The acknowledgement that validates the peer's address isn't measured. The first
        // measurement makes the timeout so long that clients would give up before a lost answer is
        // sent again.
        if (isPeerReal_) MeasureRoundTrip({time, number}, now);
        isPeerReal_ |= number < flying_.size() && TimeOf(now) - time <= TimeOf(now) - firstSent_;
        if (isPeerReal_) OnConfirmed(number, now);
        break;
      case kAskWindow:
        owesWindow_ = true;
        break;
    }
    datagram = datagram.subspan(kHeadSize + length);
    while (!flying_.empty() && flying_.front().isConfirmed) {
      flying_.pop_front();
      ++firstFlying_;
    }
  }
}

void Arq::OnConfirmed(uint32_t number, Clock::time_point now) {
  const uint32_t index = number - firstFlying_;
  if (index >= flying_.size() || flying_[index].isConfirmed) return;
  flying_[index].isConfirmed = true;
  lastConfirmation_ = now;
  limit_.OnConfirmed();
}

void Arq::OnData(uint32_t number, uint8_t following, std::span<const uint8_t> data) {
  // The fragment has been received before, or lies beyond the window.
  if (number - nextArrival_ >= kWindow) return;
  arrivals_.try_emplace(number, Arrived{{data.begin(), data.end()}, following});
  while (const auto arrived = arrivals_.extract(nextArrival_)) {
    ++nextArrival_;
    const Arrived& next = arrived.mapped();
    if (message_.size() + next.data.size() <= kLargestArrival) {
      message_.insert(message_.end(), next.data.begin(), next.data.end());
    }
    if (next.following != 0) continue;
    untaken_ += CountPieces(message_.size());
    messages_.push_back(std::move(message_));
    message_.clear();
  }
}

std::optional<std::vector<uint8_t>> Arq::NextMessage() {
  if (messages_.empty()) return std::nullopt;
  std::optional message = std::move(messages_.front());
  messages_.pop_front();
  // A peer that has received a window of 0 waits for a window report before it sends more.
  owesWindow_ |= window() == 0;
  untaken_ -= CountPieces(message->size());
  return message;
}

bool Arq::Sending::IsAfter(const Sending& other) const {
  const auto later = static_cast<int32_t>(time - other.time);
  return later > 0 || (later == 0 && static_cast<int32_t>(number - other.number) > 0);
}

void Arq::MeasureRoundTrip(const Sending& confirmed, Clock::time_point now) {
  const uint32_t ms = TimeOf(now) - confirmed.time;
  if (ms > 60'000) return;  // the timestamp isn't from this side's clock
  shortestTrip_ = std::min(shortestTrip_, ms);
  if (roundTrip_ == 0) {
    roundTrip_ = std::max(1u, ms);
    deviation_ = ms / 2.0;
  } else {
    deviation_ += (std::abs(ms - roundTrip_) - deviation_) / 16;
    roundTrip_ += (ms - roundTrip_) / 8;
  }
  slack_ = milliseconds(std::lround(std::max(10.0, 4 * deviation_)));
  if (newest_ && !confirmed.IsAfter(*newest_)) return;
  newest_ = confirmed;
  newestTook_ = milliseconds(ms);
}

milliseconds Arq::Patience() const {
  return std::max(newestTook_, milliseconds(std::lround(roundTrip_))) + slack_;
}

// If the peer has acknowledged a later transmission, the fragment is late and counts as lost after
// the current timeout. Otherwise, the fragment may just be delayed on a busy path, so every new
// acknowledgement restarts its timeout.
Clock::time_point Arq::LossOf(const Piece& piece, uint32_t number) const {
  const bool isOvertaken = newest_ && newest_->IsAfter({TimeOf(piece.sent), number});
  if (isOvertaken) return piece.sent + Patience();
  return std::max(piece.sent, lastConfirmation_) + piece.patience;
}

Clock::time_point Arq::Update(Clock::time_point now) {
  const uint32_t time = TimeOf(now);
  Time next = Time::max();

  // Don't acknowledge anything until the peer's address is validated. The peer then repeats its
  // data, and each received byte allows this side to send more.
  if (isPeerReal_ && confirm_ <= now) AppendConfirmations();
  if (isPeerReal_ && !confirmations_.empty()) next = confirm_;
  if (owesWindow_) AppendSegment(kTellWindow, 0, time, 0);
  owesWindow_ = false;

  next = std::min(next, SendPieces(now));
  if (!queue_.empty() && peerWindow_ == 0) {
    if (askForWindow_ <= now) {
      AppendSegment(kAskWindow, 0, time, 0);
      askForWindow_ = now + kAskInterval;
    }
    next = std::min(next, askForWindow_);
  }
  Flush();
  return next;
}

Clock::time_point Arq::SendPieces(Clock::time_point now) {
  constexpr double kMuchLonger = 50;
  limit_.Update(now, Patience(), roundTrip_ > shortestTrip_ + kMuchLonger);
  Time next = Time::max();
  size_t underWay = 0;
  std::vector<size_t> lost;
  for (size_t i = 0; i < flying_.size(); ++i) {
    if (flying_[i].isConfirmed) continue;
    const Time loss = LossOf(flying_[i], firstFlying_ + i);
    if (loss <= now) {
      lost.push_back(i);
    } else {
      ++underWay;
      next = std::min(next, loss);
    }
  }
  const auto send = [&](size_t index) {
    SendPiece(index, now);
    next = std::min(next, now + flying_[index].patience);
    ++underWay;
  };
  for (const size_t index : lost) {
    if (underWay >= limit_.pieces()) break;
    limit_.OnLost(flying_[index].sent);
    send(index);
  }
  const size_t window = std::min<size_t>(mostFlying_, peerWindow_);
  while (!queue_.empty() && underWay < limit_.pieces() && flying_.size() < window) {
    flying_.push_back(std::move(queue_.front()));
    queue_.pop_front();
    send(flying_.size() - 1);
  }
  limit_.SetReached(underWay >= limit_.pieces());
  return next;
}

void Arq::SendPiece(size_t index, Clock::time_point now) {
  Piece& piece = flying_[index];
  const bool isFirst = piece.patience.count() == 0;
  if (isFirst && firstFlying_ + index == 0) firstSent_ = TimeOf(now);
  piece.patience =
      std::clamp(isFirst ? Patience() : piece.patience * 3 / 2, kLeastPatience, kMostPatience);
  piece.sent = now;
  limit_.OnSent(now);
  AppendSegment(kData, piece.following, TimeOf(now), firstFlying_ + index, piece.data);
}

void Arq::Confirm() {
  AppendConfirmations();
  Flush();
}

void Arq::AppendConfirmations() {
  for (const Sending& each : confirmations_) {
    AppendSegment(kConfirmation, 0, each.time, each.number);
  }
  confirmations_.clear();
}

void Arq::AppendSegment(uint8_t kind, uint8_t following, uint32_t time, uint32_t number,
                        std::span<const uint8_t> data) {
  if (datagram_.size() + kHeadSize + data.size() > kLargestDatagram) Flush();
  base::AppendLittle32(datagram_, conversation_);
  datagram_ += static_cast<char>(kind);
  datagram_ += static_cast<char>(following);
  datagram_ += static_cast<char>(window() & 0xFF);
  datagram_ += static_cast<char>(window() >> 8);
  base::AppendLittle32(datagram_, time);
  base::AppendLittle32(datagram_, number);
  base::AppendLittle32(datagram_, nextArrival_);
  base::AppendLittle32(datagram_, static_cast<uint32_t>(data.size()));
  datagram_.append(data.begin(), data.end());
}

void Arq::Flush() {
  if (!datagram_.empty()) output_(datagram_);
  datagram_.clear();
}

}  // namespace p2p_link
