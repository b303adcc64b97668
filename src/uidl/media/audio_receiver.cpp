#include "uidl/media/audio_receiver.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace uidl {

void AudioReceiver::OnFrame(const AvMessage& message, Clock::time_point now, Outbox& out) {
  constexpr uint32_t kLookForGapsEvery = 5;
  const size_t size = size_t{message.infoSize} + message.length;
  if (message.tag != epoch_ || message.frameSize > kLargestSound || size > kLargestSound) return;
  const bool isResent = message.type == AV_PKT_AUDIO_RESENT || message.type == AV_PKT_AUDIO2_RESENT;
  isReliable_ = message.type == AV_PKT_AUDIO2 || message.type == AV_PKT_AUDIO2_RESENT;
  auto& bytes =
      isResent ? statistics_.now().audio_bytes_resent : statistics_.now().audio_bytes_received;
  bytes += size;

  const uint32_t number = message.number;
  if (Earlier()(number, next_) || frames_.contains(number) || !MakeRoom(number)) return;
  const auto info = message.payload.first(message.infoSize);
  const auto data = message.payload.subspan(message.infoSize, message.length);
  frames_[number] = {{info.begin(), info.end()}, {data.begin(), data.end()}};
  if (isReliable_) done_.Add(number, message, now, out);
  if (isResent) return;
  if (Earlier()(newest_, number)) newest_ = number;
  if (++received_ % kLookForGapsEvery == 0) AskForMissing(out);
}

// Returns whether there is a free slot for this frame. Unreliable sound evicts its oldest frame to
// get one. Reliable sound refuses new frames, except for the next one to be read: without that
// frame, the application could never empty the other slots.
bool AudioReceiver::MakeRoom(uint32_t number) {
  constexpr size_t kMoreSlots = 4;
  if (frames_.size() < slots_.count()) return true;
  if (!isReliable_) {
    frames_.erase(frames_.begin());
    return true;
  }
  if (number != next_) return false;
  if (slots_.count() < SoundSlots::kMost) {
    slots_.Grow(slots_.count() + kMoreSlots);
  } else {
    frames_.erase(std::prev(frames_.end()));
  }
  return true;
}

void AudioReceiver::AskForMissing(Outbox& out) {
  constexpr uint32_t kMost = 255;
  if (newest_ - next_ > kMost) return;
  std::vector<uint32_t> missing;
  for (uint32_t number = next_; number != newest_; ++number) {
    if (!frames_.contains(number)) missing.push_back(number);
  }
  if (!missing.empty()) Ask(missing, out);
}

void AudioReceiver::Ask(const std::vector<uint32_t>& numbers, Outbox& out) {
  std::string payload;
  for (const uint32_t number : numbers) base::AppendLittle32(payload, number);
  const AvType type = isReliable_ ? AV_PKT_AUDIO_RESEND_REQ2 : AV_PKT_AUDIO_RESEND_REQ;
  const auto length = static_cast<uint16_t>(payload.size());
  out.push_back(WriteAvMessage({.type = type, .length = length, .tag = epoch_}, payload));
  ++statistics_.now().audio_requests;
}

void AudioReceiver::OnDoneConfirmed(const AvMessage& message) {
  if (message.tag == epoch_) done_.OnConfirmed(message.Word(0));
}

void AudioReceiver::OnLost(const AvMessage& message) {
  const bool isMissing = !frames_.empty() && !frames_.contains(next_);
  if (message.tag == epoch_ && message.Word(0) == next_ && isMissing) ++next_;
}

void AudioReceiver::Add(std::vector<uint8_t> info, std::vector<uint8_t> data) {
  isAmongPictures_ = true;
  if (frames_.size() >= slots_.count()) frames_.erase(frames_.begin());
  frames_[newest_++] = {std::move(info), std::move(data)};
}

int AudioReceiver::Read(FrameRoom& room, Clock::time_point now, Outbox& out) {
  if (isReliable_) done_.Repeat(epoch_, patience_, now, out);
  if (isAmongPictures_ && !frames_.empty()) next_ = frames_.begin()->first;
  room.number = next_;
  const auto next = frames_.find(next_);
  if (next == frames_.end()) return Wait(room, now, out);

  missed_ = {};
  const Frame frame = std::move(next->second);
  frames_.erase(next);
  ++next_;
  room.size = frame.data.size();
  if (room.size > room.data.size()) return AV_ER_BUFFER_TOO_SMALL;
  std::ranges::copy(frame.data, room.data.begin());
  room.infoLength = std::min(frame.info.size(), room.info.size());
  std::copy_n(frame.info.begin(), room.infoLength, room.info.begin());
  room.received = room.size;
  statistics_.now().audio_bytes_read += frame.info.size() + room.size;
  ++statistics_.now().audio_frames_read;
  return static_cast<int>(room.size);
}

int AudioReceiver::Wait(FrameRoom& room, Clock::time_point now, Outbox& out) {
  if (isReliable_) {
    // If no later frame has arrived, the next frame may be lost or may not have been sent yet.
    // Request it in both cases, but wait longer before that.
    constexpr milliseconds kQuiet{250};
    const milliseconds patience = frames_.empty() ? std::max(patience_, kQuiet) : patience_;
    if (missed_ == Clock::time_point()) missed_ = now;
    if (now - missed_ > patience) {
      missed_ = now;
      Ask({next_}, out);
    }
    return frames_.empty() ? AV_ER_FRAME_NOT_READY : 0;
  }
  if (frames_.empty()) return AV_ER_FRAME_NOT_READY;
  const uint32_t oldest = frames_.begin()->first;
  if (oldest - next_ <= lostCondition_ && newest_ - oldest <= lostCondition_) {
    return AV_ER_FRAME_NOT_READY;
  }
  statistics_.now().audio_frames_lost += oldest - next_;
  next_ = oldest;
  room.number = oldest - 1;
  return AV_ER_LOSED_THIS_FRAME;
}

// Drops the unread frames and continues after them. Reliable frames after a gap stay: the client
// can't skip the missing frames, because the device keeps them until they are acknowledged.
void AudioReceiver::Clean() {
  if (isReliable_) {
    while (frames_.erase(next_) > 0) ++next_;
    return;
  }
  if (!frames_.empty()) next_ = frames_.rbegin()->first + 1;
  frames_.clear();
}

void AudioReceiver::Reset(uint32_t epoch) {
  epoch_ = epoch;
  frames_.clear();
  done_.Clear();
  if (!isAmongPictures_) newest_ = next_;
}

}  // namespace uidl
