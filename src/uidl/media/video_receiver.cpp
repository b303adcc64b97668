#include "uidl/media/video_receiver.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace uidl {

size_t VideoReceiver::Frame::ExpectedBlockCount() const {
  return (size_t{size} + infoSize + kVideoBlockSize - 1) / kVideoBlockSize;
}

size_t VideoReceiver::Frame::CopyBytes(size_t offset, std::span<uint8_t> to) const {
  size_t done = 0;
  size_t copied = 0;
  for (const auto& [position, block] : blocks) {
    const size_t start = position * kVideoBlockSize;
    const size_t begin = std::max(start, offset);
    const size_t end = std::min(start + block.size(), offset + to.size());
    if (begin >= end) continue;
    std::fill(to.begin() + done, to.begin() + (begin - offset), 0);
    std::copy(block.begin() + (begin - start), block.begin() + (end - start),
              to.begin() + (begin - offset));
    done = end - offset;
    copied += end - begin;
  }
  std::fill(to.begin() + done, to.end(), 0);
  return copied;
}

void VideoReceiver::SetDeviceAbilities(bool resendsVideo, bool sendsSoundInVideo,
                                       Clock::time_point now, Outbox& out) {
  resends_ = resendsVideo;
  sendsSoundInVideo_ = sendsSoundInVideo;
  if (!resends_) return;
  for (const auto& [number, frame] : frames_) {
    if (frame.IsComplete())
      acknowledgements_.AcknowledgeFrame(number, AvMessage{{.tag = epoch_}, {}}, now, out);
  }
  ForwardSoundToAudioReceiver();
}

void VideoReceiver::ReceiveBlock(const AvMessage& message, size_t maxUnreadBytes,
                                 Clock::time_point now, Outbox& out) {
  if (message.tag != epoch_) return;
  const uint32_t number = message.number;
  if (std::exchange(acceptsAnyNumber_, false))
    nextNumber_ = endNumber_ = soundCheckedUpTo_ = number;
  const bool isResent = message.type == AV_PKT_VIDEO_RESENT;
  auto& bytes = isResent ? statistics_.currentSecond().video_bytes_resent
                         : statistics_.currentSecond().video_bytes_received;
  bytes += message.length;
  lastBlockTime_ = now;
  maxUnreadBytes_ = maxUnreadBytes;
  if (number - nextNumber_ > kMaxFramesAhead) {
    isTooFarBehind_ |= !resends_ && nextNumber_ - number > kMaxFramesAhead;
    return;
  }
  const bool isNew = !WrappingLess()(number, endNumber_);
  if (isNew) endNumber_ = number + 1;
  // Always accept blocks of the frame that must be read next. Otherwise, a full buffer would stay
  // full.
  const bool hasFreeSpace = unreadBytes_ < maxUnreadBytes_ || number == nextNumber_;
  const bool isStored = hasFreeSpace && StoreBlockIfNew(message);
  if (!resends_) return;

  Frame& frame = frames_[number];
  // A new frame's other blocks are probably on their way. Don't request them yet.
  if (isNew) frame.requestedAt = now;
  if (isStored && frame.IsComplete()) {
    acknowledgements_.AcknowledgeFrame(number, message, now, out);
    ForwardSoundToAudioReceiver();
  }
  if (isNew) RequestMissingBlocks(now, out);
}

bool VideoReceiver::StoreBlockIfNew(const AvMessage& message) {
  Frame announced{
      .size = message.frameSize, .infoSize = message.infoSize, .blocks = {}, .requestedAt = {}};
  const size_t size = size_t{announced.size} + announced.infoSize;
  const size_t start = message.blockPosition * kVideoBlockSize;
  if (size > kMaxVideoFrameSize || start >= size) return false;
  if (message.length != std::min(kVideoBlockSize, size - start)) return false;

  Frame& frame = frames_[message.number];
  if (frame.isForwardedSound) return false;
  if (frame.blocks.empty()) {
    frame.size = announced.size;
    frame.infoSize = announced.infoSize;
    frame.isLost = false;
  }
  if (frame.size != announced.size || frame.infoSize != announced.infoSize) return false;
  const auto data = message.payload.first(message.length);
  const bool isNew =
      frame.blocks.try_emplace(message.blockPosition, data.begin(), data.end()).second;
  if (isNew) {
    unreadBytes_ += data.size();
    ++blockCount_;
  } else {
    statistics_.currentSecond().video_bytes_double += data.size();
  }
  return isNew;
}

// Passes sound frames in the video stream to sound_ as soon as they are complete, even if the
// application hasn't read the video before them yet.
void VideoReceiver::ForwardSoundToAudioReceiver() {
  // In the video stream, the info of a sound frame begins with 8 additional bytes:
  // kSoundInVideoTag, and the length of the actual info as a u32.
  constexpr size_t kTagSize = 8;
  if (!sendsSoundInVideo_) return;
  for (auto next = frames_.find(soundCheckedUpTo_);
       next != frames_.end() && next->first == soundCheckedUpTo_; ++next, ++soundCheckedUpTo_) {
    Frame& frame = next->second;
    if (!frame.IsComplete() && !frame.isLost && !frame.isForwardedSound) return;
    if (frame.infoSize < kTagSize || frame.size > kMaxSoundFrameSize || !frame.IsComplete())
      continue;
    std::vector<uint8_t> info(frame.infoSize);
    frame.CopyBytes(frame.size, info);
    const size_t infoSize = base::ReadLittleEndian32(&info[4]);
    if (base::ReadLittleEndian32(info.data()) != kSoundInVideoTag ||
        infoSize > info.size() - kTagSize)
      continue;
    std::vector<uint8_t> data(frame.size);
    frame.CopyBytes(0, data);
    info.erase(info.begin(), info.begin() + kTagSize);
    info.resize(infoSize);
    sound_.AddFrameFromVideo(std::move(info), std::move(data));
    frame.isForwardedSound = true;
    FreeBlocks(frame);
  }
}

void VideoReceiver::RepeatRequestsIfDue(Clock::time_point now, Outbox& out) {
  constexpr milliseconds kPeriod{31};
  constexpr milliseconds kIdleTimeout{250};
  if (!resends_ || now < nextRepeatTime_) return;
  nextRepeatTime_ = now + kPeriod;
  RequestMissingBlocks(now, out);
  acknowledgements_.RepeatUnconfirmedAcknowledgements(epoch_, responseTimeout_.timeout(), now, out);
  // A missing frame is normally noticed when a later frame arrives. The latest frame could also be
  // lost. So if nothing has arrived for a while, request the frame after the newest known one.
  if (now - lastBlockTime_ < kIdleTimeout) return;
  RequestMissingBlocksOfFrame(endNumber_, {}, out);
  lastBlockTime_ = now;
}

void VideoReceiver::RequestMissingBlocks(Clock::time_point now, Outbox& out) {
  constexpr size_t kFewFrames = 5;
  constexpr size_t kManyBlocks = 29;
  size_t frames = 0;
  size_t blocks = 0;
  for (uint32_t number = nextNumber_; number != endNumber_; ++number) {
    Frame& frame = frames_[number];
    if (frame.IsComplete() || frame.isForwardedSound || frame.isLost) continue;
    if (now - frame.requestedAt < responseTimeout_.timeout()) continue;
    if (unreadBytes_ >= maxUnreadBytes_ && number != nextNumber_) return;
    frame.requestedAt = now;
    blocks += RequestMissingBlocksOfFrame(number, frame, out);
    if (++frames > kFewFrames && blocks > kManyBlocks) return;
  }
}

size_t VideoReceiver::RequestMissingBlocksOfFrame(uint32_t frameNumber, const Frame& frame,
                                                  Outbox& out) {
  constexpr size_t kMaxPositions = 650;
  std::vector<uint16_t> missing;  // stays empty to request the complete frame
  auto block = frame.blocks.begin();
  const size_t count = frame.blocks.empty() ? 0 : frame.ExpectedBlockCount();
  for (size_t position = 0; position < count && missing.size() < kMaxPositions; ++position) {
    if (block != frame.blocks.end() && block->first == position) {
      ++block;
    } else {
      missing.push_back(static_cast<uint16_t>(position));
    }
  }
  std::string payload;
  base::AppendLittleEndian32(payload, frameNumber);
  base::AppendLittleEndian32(payload, GetCurrentTimestampMs());
  base::AppendLittleEndian16(payload, static_cast<uint16_t>(missing.size()));
  for (const uint16_t position : missing) base::AppendLittleEndian16(payload, position);
  constexpr size_t kShortest = 12;
  const auto length = static_cast<uint16_t>(std::max(payload.size(), kShortest));
  payload.resize(payload.size() + 2);
  out.push_back(
      MakeAvMessage({.type = AV_PKT_VIDEO_RESEND_REQ, .length = length, .tag = epoch_}, payload));
  ++statistics_.currentSecond().video_requests;
  return std::max<size_t>(missing.size(), 1);
}

void VideoReceiver::StopRepeatingAcknowledgement(const AvMessage& confirmation) {
  constexpr uint16_t kMeasuringVersion = 7;
  if (confirmation.tag != epoch_) return;
  acknowledgements_.StopRepeatingAcknowledgement(confirmation.ReadPayloadWord(0));
  const uint32_t sent = confirmation.ReadPayloadWord(4);
  if (confirmation.version < kMeasuringVersion || sent == 0) return;
  const int roundTrip = static_cast<int>(GetCurrentTimestampMs() - sent);
  statistics_.RecordRoundTrip(roundTrip);
  responseTimeout_.AdaptTimeoutToRoundTrip(roundTrip);
}

// Marks a frame as lost, because the device can't resend it. Ignores the report if no later frame
// is known, because the device may not have sent this frame yet.
void VideoReceiver::MarkFrameAsLost(const AvMessage& lossReport) {
  const uint32_t number = lossReport.ReadPayloadWord(0);
  if (lossReport.tag != epoch_ || endNumber_ - nextNumber_ < 2 ||
      number - nextNumber_ >= endNumber_ - nextNumber_ - 1)
    return;
  Frame& frame = frames_[number];
  if (frame.IsComplete() || frame.isForwardedSound) return;
  frame.isLost = true;
  FreeBlocks(frame);
  ForwardSoundToAudioReceiver();
}

int VideoReceiver::ReadFrame(FrameBuffers& buffers, Clock::time_point now, Outbox& out) {
  lastReadTime_ = now;
  RepeatRequestsIfDue(now, out);
  const int state = GetNextFrameError();
  buffers.number = nextNumber_ - soundFrameCount_;
  if (state == AV_ER_FRAME_NOT_READY) return state;
  if (state == AV_ER_LOSED_THIS_FRAME) {
    AdvanceToNextFrame();
    return state;
  }
  const Frame& frame = frames_.at(nextNumber_);
  buffers.frameSize = frame.size;
  if (frame.size > buffers.data.size() ||
      frame.infoSize > buffers.info.size() + buffers.cuttableInfoBytes) {
    return AV_ER_BUFFER_TOO_SMALL;
  }
  buffers.receivedBytes = frame.CopyBytes(0, buffers.data.first(frame.size));
  const size_t infoSize = std::min<size_t>(frame.infoSize, buffers.info.size());
  const size_t info = frame.CopyBytes(frame.size, buffers.info.first(infoSize));
  buffers.infoLength = info == infoSize ? info : 0;
  statistics_.currentSecond().video_bytes_read += buffers.receivedBytes + info;
  ++statistics_.currentSecond().video_frames_read;
  AdvanceToNextFrame();
  return state == 0 ? static_cast<int>(buffers.receivedBytes) : state;
}

int VideoReceiver::DropNextFrame(Clock::time_point now, Outbox& out) {
  RepeatRequestsIfDue(now, out);
  const int state = GetNextFrameError();
  if (state == AV_ER_FRAME_NOT_READY) return state;
  const size_t before = unreadBytes_;
  AdvanceToNextFrame();
  statistics_.currentSecond().video_bytes_dropped += before - unreadBytes_;
  return state;
}

void VideoReceiver::FreeSpaceForSound(Clock::time_point now, Outbox& out) {
  constexpr std::chrono::seconds kPause{5};
  RepeatRequestsIfDue(now, out);
  if (!sendsSoundInVideo_ || now - lastReadTime_ < kPause) return;
  while ((unreadBytes_ > maxUnreadBytes_ / 2 || unreadFrames() > kMaxFramesAhead / 2) &&
         nextNumber_ != soundCheckedUpTo_)
    AdvanceToNextFrame();
}

// Returns 0 if the next frame is complete, otherwise the AV_ER_ code that describes its state.
int VideoReceiver::GetNextFrameError() {
  constexpr size_t kManyBlocks = 4;
  auto next = frames_.find(nextNumber_);
  for (; next != frames_.end() && next->second.isForwardedSound; next = frames_.find(nextNumber_))
    AdvanceToNextFrame();
  if (next != frames_.end() && next->second.IsComplete()) return 0;
  if (resends_) {
    const bool isLost = next != frames_.end() && next->second.isLost;
    return isLost ? AV_ER_LOSED_THIS_FRAME : AV_ER_FRAME_NOT_READY;
  }
  const size_t blocks = CountReceivedBlocks(nextNumber_);
  const size_t later = blockCount_ - blocks - CountReceivedBlocks(nextNumber_ + 1);
  // A full buffer drops later blocks, so they can't be counted. In this case, the missing blocks
  // count as lost when two later frames have begun to arrive.
  const bool hasDroppedLater = unreadBytes_ >= maxUnreadBytes_ && unreadFrames() > 2;
  if (blocks == 0 && (blockCount_ > kManyBlocks || hasDroppedLater)) return AV_ER_LOSED_THIS_FRAME;
  if (blocks > 0 &&
      (later >= kManyBlocks || CountReceivedBlocks(nextNumber_ + 2) > 0 || hasDroppedLater)) {
    return AV_ER_FRAME_INCOMPLETE;
  }
  if (isTooFarBehind_) StartEpoch(epoch_, false);
  return AV_ER_FRAME_NOT_READY;
}

size_t VideoReceiver::CountReceivedBlocks(uint32_t frameNumber) const {
  const auto frame = frames_.find(frameNumber);
  return frame == frames_.end() ? 0 : frame->second.blocks.size();
}

void VideoReceiver::FreeBlocks(Frame& frame) {
  for (const auto& [position, block] : frame.blocks) unreadBytes_ -= block.size();
  blockCount_ -= frame.blocks.size();
  frame.blocks.clear();
}

void VideoReceiver::AdvanceToNextFrame() {
  const auto frame = frames_.find(nextNumber_);
  if (frame != frames_.end()) {
    soundFrameCount_ += frame->second.isForwardedSound;
    FreeBlocks(frame->second);
    frames_.erase(frame);
  }
  ++nextNumber_;
  if (WrappingLess()(endNumber_, nextNumber_)) endNumber_ = nextNumber_;
  if (WrappingLess()(soundCheckedUpTo_, nextNumber_)) soundCheckedUpTo_ = nextNumber_;
}

void VideoReceiver::StartEpoch(uint32_t epoch, bool isNextNumberKnown) {
  epoch_ = epoch;
  acceptsAnyNumber_ = !isNextNumberKnown;
  isTooFarBehind_ = false;
  frames_.clear();
  unreadBytes_ = blockCount_ = 0;
  endNumber_ = soundCheckedUpTo_ = nextNumber_;
  acknowledgements_.Clear();
}

}  // namespace uidl
