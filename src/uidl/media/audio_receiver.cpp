/*
 * Puts sound frames in order and hands them to the reader one at a time. ReceiveFrame stores
 * frames that arrive on their own and asks for gaps, AddFrameFromVideo stores frames under numbers
 * that it assigns itself, and ReadFrame takes them out. ReadFrame also repeats acknowledgements
 * and requests a missing reliable frame, so both stop when the application stops reading. The
 * class takes no lock, so its caller must serialize the calls.
 */
#include "uidl/media/audio_receiver.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace uidl {

void AudioReceiver::ReceiveFrame(const AvMessage& message, Clock::time_point now, Outbox& out) {
  constexpr uint32_t kGapCheckInterval = 5;
  const size_t size = size_t{message.infoSize} + message.length;
  if (message.tag != epoch_ || message.frameSize > kMaxSoundFrameSize || size > kMaxSoundFrameSize)
    return;
  const bool isResent = message.type == AV_PKT_AUDIO_RESENT || message.type == AV_PKT_AUDIO2_RESENT;
  isReliable_ = message.type == AV_PKT_AUDIO2 || message.type == AV_PKT_AUDIO2_RESENT;
  auto& bytes = isResent ? statistics_.currentSecond().audio_bytes_resent
                         : statistics_.currentSecond().audio_bytes_received;
  bytes += size;

  const uint32_t number = message.number;
  // TryToFreeSlotFor can drop a stored frame, so it must be checked last. Otherwise, a late or
  // repeated frame would push out a useful one.
  if (WrappingLess()(number, nextNumber_) || frames_.contains(number) || !TryToFreeSlotFor(number))
    return;
  const auto info = message.payload.first(message.infoSize);
  const auto data = message.payload.subspan(message.infoSize, message.length);
  frames_[number] = {{info.begin(), info.end()}, {data.begin(), data.end()}};
  // A refused frame doesn't get here, so it stays unacknowledged and the device keeps it for
  // resending.
  if (isReliable_) acknowledgements_.AcknowledgeFrame(number, message, now, out);
  if (isResent) return;
  if (WrappingLess()(newestNumber_, number)) newestNumber_ = number;
  // For example, if the first five frames are 0, 1, 2, 4 and 5 and none has been read, the fifth
  // triggers a request for frame 3.
  if (++receivedCount_ % kGapCheckInterval == 0) RequestMissingFrames(out);
}

// Makes space for a new frame, or returns false if the frame must be refused. When the buffer is
// full, unreliable sound drops its oldest frame. Reliable sound refuses the new frame, unless it is
// the one that must be read next.
bool AudioReceiver::TryToFreeSlotFor(uint32_t frameNumber) {
  constexpr size_t kMoreSlots = 4;
  if (frames_.size() < bufferLimit_.maxFrames()) return true;
  if (!isReliable_) {
    frames_.erase(frames_.begin());
    return true;
  }
  if (frameNumber != nextNumber_) return false;
  // The next frame must get in even now. Reading removes no other reliable frame, so the buffer
  // would stay full without it.
  if (bufferLimit_.maxFrames() < SoundBufferLimit::kHighestLimit) {
    bufferLimit_.RaiseSoundFrameLimit(bufferLimit_.maxFrames() + kMoreSlots);
  } else {
    frames_.erase(std::prev(frames_.end()));
  }
  return true;
}

void AudioReceiver::RequestMissingFrames(Outbox& out) {
  constexpr uint32_t kMaxGap = 255;
  // Limits a request to 255 numbers, or 1020 bytes. The subtraction is unsigned, so it stays
  // correct when the numbers wrap around.
  if (newestNumber_ - nextNumber_ > kMaxGap) return;
  std::vector<uint32_t> missing;
  for (uint32_t number = nextNumber_; number != newestNumber_; ++number) {
    if (!frames_.contains(number)) missing.push_back(number);
  }
  if (!missing.empty()) RequestFrames(missing, out);
}

void AudioReceiver::RequestFrames(const std::vector<uint32_t>& frameNumbers, Outbox& out) {
  std::string payload;
  for (const uint32_t number : frameNumbers) base::AppendLittleEndian32(payload, number);
  const AvType type = isReliable_ ? AV_PKT_AUDIO_RESEND_REQ2 : AV_PKT_AUDIO_RESEND_REQ;
  const auto length = static_cast<uint16_t>(payload.size());
  out.push_back(MakeAvMessage({.type = type, .length = length, .tag = epoch_}, payload));
  ++statistics_.currentSecond().audio_requests;
}

void AudioReceiver::StopRepeatingAcknowledgement(const AvMessage& confirmation) {
  if (confirmation.tag == epoch_)
    acknowledgements_.StopRepeatingAcknowledgement(confirmation.ReadPayloadWord(0));
}

// Ignores reports about frames further ahead. If frame 7 is next and 8 is stored, a report about 7
// makes 8 the next one.
void AudioReceiver::SkipLostFrame(const AvMessage& lossReport) {
  const bool isMissing = !frames_.empty() && !frames_.contains(nextNumber_);
  if (lossReport.tag == epoch_ && lossReport.ReadPayloadWord(0) == nextNumber_ && isMissing)
    ++nextNumber_;
}

void AudioReceiver::AddFrameFromVideo(std::vector<uint8_t> info, std::vector<uint8_t> data) {
  isInsideVideo_ = true;
  if (frames_.size() >= bufferLimit_.maxFrames()) frames_.erase(frames_.begin());
  // Here, newestNumber_ is one past the newest frame, while in ReceiveFrame it is the newest frame
  // itself.
  frames_[newestNumber_++] = {std::move(info), std::move(data)};
}

int AudioReceiver::ReadFrame(FrameBuffers& buffers, Clock::time_point now, Outbox& out) {
  if (isReliable_)
    acknowledgements_.RepeatUnconfirmedAcknowledgements(epoch_, responseTimeout_, now, out);
  // A full buffer drops its oldest frames, so continue with the oldest one left instead of
  // reporting a gap.
  if (isInsideVideo_ && !frames_.empty()) nextNumber_ = frames_.begin()->first;
  buffers.number = nextNumber_;
  const auto next = frames_.find(nextNumber_);
  if (next == frames_.end()) return RequestOrSkipMissingFrame(buffers, now, out);

  missingSince_ = {};
  const Frame frame = std::move(next->second);
  // Remove the frame before the size check. Otherwise, a frame that is too large would fail again
  // at each call. The caller finds the needed size in frameSize.
  frames_.erase(next);
  ++nextNumber_;
  buffers.frameSize = frame.data.size();
  if (buffers.frameSize > buffers.data.size()) return AV_ER_BUFFER_TOO_SMALL;
  std::ranges::copy(frame.data, buffers.data.begin());
  buffers.infoLength = std::min(frame.info.size(), buffers.info.size());
  std::copy_n(frame.info.begin(), buffers.infoLength, buffers.info.begin());
  buffers.receivedBytes = buffers.frameSize;
  statistics_.currentSecond().audio_bytes_read += frame.info.size() + buffers.frameSize;
  ++statistics_.currentSecond().audio_frames_read;
  return static_cast<int>(buffers.frameSize);
}

int AudioReceiver::RequestOrSkipMissingFrame(FrameBuffers& buffers, Clock::time_point now,
                                             Outbox& out) {
  if (isReliable_) {
    // If later frames have arrived, the next frame is probably lost. Otherwise, the device may not
    // have sent it yet, so wait longer before requesting it.
    constexpr milliseconds kIdleTimeout{250};
    const milliseconds timeout =
        frames_.empty() ? std::max(responseTimeout_, kIdleTimeout) : responseTimeout_;
    if (missingSince_ == Clock::time_point()) missingSince_ = now;
    if (now - missingSince_ > timeout) {
      missingSince_ = now;
      RequestFrames({nextNumber_}, out);
    }
    return frames_.empty() ? AV_ER_FRAME_NOT_READY : 0;
  }
  if (frames_.empty()) return AV_ER_FRAME_NOT_READY;
  const uint32_t oldest = frames_.begin()->first;
  // For example, with a threshold of 25, next frame 10 and oldest frame 13, reading waits while
  // the newest is at most 38. At 39, it counts 3 lost frames, reports number 12 and continues with
  // 13 at the next call.
  if (oldest - nextNumber_ <= lossThreshold_ && newestNumber_ - oldest <= lossThreshold_) {
    return AV_ER_FRAME_NOT_READY;
  }
  statistics_.currentSecond().audio_frames_lost += oldest - nextNumber_;
  nextNumber_ = oldest;
  buffers.number = oldest - 1;
  return AV_ER_LOSED_THIS_FRAME;
}

// Drops the unread frames. With reliable sound, drops only the frames before the first missing one.
// The missing frame can't be skipped, because the device stores it until the client has received
// and acknowledged it.
void AudioReceiver::DropUnreadFrames() {
  if (isReliable_) {
    while (frames_.erase(nextNumber_) > 0) ++nextNumber_;
    return;
  }
  // Moving nextNumber_ past the newest stored frame makes ReceiveFrame refuse late copies of the
  // dropped ones.
  if (!frames_.empty()) nextNumber_ = frames_.rbegin()->first + 1;
  frames_.clear();
}

void AudioReceiver::StartEpoch(uint32_t epoch) {
  epoch_ = epoch;
  frames_.clear();
  acknowledgements_.Clear();
  // nextNumber_ equal to newestNumber_ means that there is no gap to request. Inside video,
  // newestNumber_ must not go back, or numbers of dropped frames would be assigned again.
  if (!isInsideVideo_) newestNumber_ = nextNumber_;
}

}  // namespace uidl
