#include "rux/receive_channel.h"

#include <utility>

#include "base/bytes.h"
#include "rux/ack.h"

namespace rux {
namespace {

using base::milliseconds;

constexpr int kWindow = 8192;  // packets
constexpr size_t kLengthSize = 4;

}  // namespace

void ReceiveChannel::OnData(const Packet& packet, Time now) {
  Meter(packet.payload.size(), now);
  Store(packet);
  NoteSequence(packet);
  ++unacknowledged_;
  if (packet.asksForAck) isUrgent_ = true;
  SendAck(now);
  repeats_ = 11;
}

void ReceiveChannel::Store(const Packet& packet) {
  const int place = Ahead(packet.index, next_);
  if (place < 0 || place >= kWindow) return;
  if (ahead_.size() <= static_cast<size_t>(place)) ahead_.resize(place + 1);
  if (!ahead_[place]) ahead_[place] = packet.payload;
  for (; !ahead_.empty() && ahead_.front(); ahead_.pop_front()) {
    received_ += *ahead_.front();
    ++next_;
  }
}

void ReceiveChannel::NoteSequence(const Packet& packet) {
  constexpr int kJump = 3;
  const int ahead = Ahead(packet.sequence, latest_);
  if (ahead > 0) latest_ = packet.sequence;
  if (ahead > kJump) isUrgent_ = true;
}

void ReceiveChannel::OnNotify(const Packet& packet, Time now) {
  NoteSequence(packet);
  isUrgent_ = true;
  answersNotify_ = true;
  SendAck(now);
  repeats_ = 11;
}

void ReceiveChannel::OnTimer(Time now) {
  if (unacknowledged_ == 0) {
    if (repeats_ == 0) return;
    if (ahead_.empty()) --repeats_;
  }
  SendAck(now);
}

void ReceiveChannel::SendAck(Time now) {
  constexpr milliseconds kPause{50};
  if (!isUrgent_ && now - lastAck_ < kPause) return;
  Runs runs{.first = next_, .list = {}};
  for (size_t place = 0; place < ahead_.size(); ++place) {
    const bool hasCome = ahead_[place].has_value();
    if (runs.list.empty()) {
      if (!hasCome) continue;
      runs.first = static_cast<uint16_t>(next_ + place);
    }
    if (runs.list.empty() || runs.list.back().hasCome != hasCome) runs.list.push_back({hasCome, 0});
    ++runs.list.back().length;
  }
  link_.Send({.type = Packet::kAck,
              .sequence = latest_,
              .index = next_,
              .channel = number_,
              .asksForAck = link_.version == Version::kTwo && answersNotify_,
              .isShort = runs.list.empty(),
              .isIdle = unacknowledged_ == 0,
              .payload = WriteRuns(runs, bytesPerSecond_, link_.version)});
  lastAck_ = now;
  unacknowledged_ = 0;
  isUrgent_ = false;
  answersNotify_ = false;
}

void ReceiveChannel::Meter(size_t bytes, Time now) {
  constexpr milliseconds kSpan{50};
  metered_ += bytes;
  const auto span = std::chrono::duration_cast<milliseconds>(now - meterStart_);
  if (span < kSpan) return;
  const uint64_t latest = metered_ * 1000 / span.count();
  bytesPerSecond_ = bytesPerSecond_ == 0 ? latest : (bytesPerSecond_ + latest) / 2;
  metered_ = 0;
  meterStart_ = now;
}

std::optional<std::string> ReceiveChannel::TakeMessage() {
  const std::string_view left = std::string_view(received_).substr(taken_);
  if (left.size() >= kLengthSize && !IsBroken()) {
    const size_t length = base::ReadBig32(base::AsBytes(left).data());
    if (left.size() - kLengthSize >= length) {
      taken_ += kLengthSize + length;
      return std::string(left.substr(kLengthSize, length));
    }
  }
  received_.erase(0, std::exchange(taken_, 0));
  return std::nullopt;
}

bool ReceiveChannel::IsBroken() const {
  const std::string_view left = std::string_view(received_).substr(taken_);
  return left.size() >= kLengthSize &&
         base::ReadBig32(base::AsBytes(left).data()) > kLongestMessage;
}

}  // namespace rux
