#include "uidl/media/video_receiver.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace uidl {

size_t VideoReceiver::Frame::FullCount() const {
  return (size_t{size} + infoSize + kBlockSize - 1) / kBlockSize;
}

size_t VideoReceiver::Frame::Copy(size_t offset, std::span<uint8_t> to) const {
  size_t done = 0;
  size_t copied = 0;
  for (const auto& [position, block] : blocks) {
    const size_t start = position * kBlockSize;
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

void VideoReceiver::SetDevice(bool resends, bool sendsSound, Clock::time_point now, Outbox& out) {
  resends_ = resends;
  sendsSound_ = sendsSound;
  if (!resends_) return;
  for (const auto& [number, frame] : frames_) {
    if (frame.IsWhole()) done_.Add(number, AvMessage{{.tag = epoch_}, {}}, now, out);
  }
  PassSoundOn();
}

void VideoReceiver::OnBlock(const AvMessage& message, size_t most, Clock::time_point now,
                            Outbox& out) {
  if (message.tag != epoch_) return;
  const uint32_t number = message.number;
  if (std::exchange(takesAny_, false)) next_ = newest_ = nextSound_ = number;
  const bool isResent = message.type == AV_PKT_VIDEO_RESENT;
  auto& bytes =
      isResent ? statistics_.now().video_bytes_resent : statistics_.now().video_bytes_received;
  bytes += message.length;
  lastBlock_ = now;
  most_ = most;
  if (number - next_ > kFarthest) {
    isLeftBehind_ |= !resends_ && next_ - number > kFarthest;
    return;
  }
  const bool isNew = !Earlier()(number, newest_);
  if (isNew) newest_ = number + 1;
  // Always accept resent blocks of the next frame. Without them, nothing can be read and the buffer
  // would stay full.
  const bool hasRoom = bytes_ < most_ || (isResent && number == next_);
  const bool isStored = hasRoom && Store(message);
  if (!resends_) return;

  Frame& frame = frames_[number];
  if (isNew) frame.asked = now;  // the frame's other blocks may still arrive without a request
  if (isStored && frame.IsWhole()) {
    done_.Add(number, message, now, out);
    PassSoundOn();
  }
  if (isNew) AskForMissing(now, out);
}

bool VideoReceiver::Store(const AvMessage& message) {
  Frame told{.size = message.frameSize, .infoSize = message.infoSize, .blocks = {}, .asked = {}};
  const size_t size = size_t{told.size} + told.infoSize;
  const size_t start = message.position * kBlockSize;
  if (size > kLargestVideo || start >= size) return false;
  if (message.length != std::min(kBlockSize, size - start)) return false;

  Frame& frame = frames_[message.number];
  if (frame.isSound) return false;
  if (frame.blocks.empty()) {
    frame.size = told.size;
    frame.infoSize = told.infoSize;
    frame.isLost = false;
  }
  if (frame.size != told.size || frame.infoSize != told.infoSize) return false;
  const auto data = message.payload.first(message.length);
  const bool isNew = frame.blocks.try_emplace(message.position, data.begin(), data.end()).second;
  if (isNew) {
    bytes_ += data.size();
    ++blocks_;
  } else {
    statistics_.now().video_bytes_double += data.size();
  }
  return isNew;
}

// Passes sound frames in the video stream to sound_ as soon as they are complete, even if the
// application hasn't read the video before them yet.
void VideoReceiver::PassSoundOn() {
  // The info of a sound frame in the video stream begins with kSoundInVideoTag and the u32 size of
  // the sound's own info, which follows.
  constexpr size_t kTagSize = 8;
  if (!sendsSound_) return;
  for (auto next = frames_.find(nextSound_); next != frames_.end() && next->first == nextSound_;
       ++next, ++nextSound_) {
    Frame& frame = next->second;
    if (!frame.IsWhole() && !frame.isLost && !frame.isSound) return;
    if (frame.infoSize < kTagSize || frame.size > kLargestSound || !frame.IsWhole()) continue;
    std::vector<uint8_t> info(frame.infoSize);
    frame.Copy(frame.size, info);
    const size_t infoSize = base::ReadLittle32(&info[4]);
    if (base::ReadLittle32(info.data()) != kSoundTag || infoSize > info.size() - kTagSize) continue;
    std::vector<uint8_t> data(frame.size);
    frame.Copy(0, data);
    info.erase(info.begin(), info.begin() + kTagSize);
    info.resize(infoSize);
    sound_.Add(std::move(info), std::move(data));
    frame.isSound = true;
    Release(frame);
  }
}

void VideoReceiver::Repeat(Clock::time_point now, Outbox& out) {
  constexpr milliseconds kPeriod{31};
  constexpr milliseconds kQuiet{250};
  if (!resends_ || now < nextRepeat_) return;
  nextRepeat_ = now + kPeriod;
  AskForMissing(now, out);
  done_.Repeat(epoch_, patience_.time(), now, out);
  // If the device's latest frame got lost completely, no later frame reveals that. So after a
  // pause, request the frame that follows the newest one known.
  if (now - lastBlock_ < kQuiet) return;
  Ask(newest_, {}, out);
  lastBlock_ = now;
}

void VideoReceiver::AskForMissing(Clock::time_point now, Outbox& out) {
  constexpr size_t kFewFrames = 5;
  constexpr size_t kManyBlocks = 29;
  size_t frames = 0;
  size_t blocks = 0;
  for (uint32_t number = next_; number != newest_; ++number) {
    Frame& frame = frames_[number];
    if (frame.IsWhole() || frame.isSound || frame.isLost) continue;
    if (now - frame.asked < patience_.time()) continue;
    if (bytes_ >= most_ && number != next_) return;
    frame.asked = now;
    blocks += Ask(number, frame, out);
    if (++frames > kFewFrames && blocks > kManyBlocks) return;
  }
}

size_t VideoReceiver::Ask(uint32_t number, const Frame& frame, Outbox& out) {
  constexpr size_t kMost = 650;
  std::vector<uint16_t> missing;  // stays empty to request the complete frame
  auto block = frame.blocks.begin();
  const size_t count = frame.blocks.empty() ? 0 : frame.FullCount();
  for (size_t position = 0; position < count && missing.size() < kMost; ++position) {
    if (block != frame.blocks.end() && block->first == position) {
      ++block;
    } else {
      missing.push_back(static_cast<uint16_t>(position));
    }
  }
  std::string payload;
  base::AppendLittle32(payload, number);
  base::AppendLittle32(payload, AvClock());
  base::AppendLittle16(payload, static_cast<uint16_t>(missing.size()));
  for (const uint16_t position : missing) base::AppendLittle16(payload, position);
  constexpr size_t kShortest = 12;
  const auto length = static_cast<uint16_t>(std::max(payload.size(), kShortest));
  payload.resize(payload.size() + 2);
  out.push_back(
      WriteAvMessage({.type = AV_PKT_VIDEO_RESEND_REQ, .length = length, .tag = epoch_}, payload));
  ++statistics_.now().video_requests;
  return std::max<size_t>(missing.size(), 1);
}

void VideoReceiver::OnDoneConfirmed(const AvMessage& message) {
  constexpr uint16_t kMeasuringVersion = 7;
  if (message.tag != epoch_) return;
  done_.OnConfirmed(message.Word(0));
  const uint32_t sent = message.Word(4);
  if (message.version < kMeasuringVersion || sent == 0) return;
  const int roundTrip = static_cast<int>(AvClock() - sent);
  statistics_.AddRoundTrip(roundTrip);
  patience_.OnRoundTrip(roundTrip);
}

// Marks a frame as lost, since the device can't resend it. The device gives the same answer for a
// frame that it hasn't sent yet, so only frames before the newest one known are marked.
void VideoReceiver::OnLost(const AvMessage& message) {
  const uint32_t number = message.Word(0);
  if (message.tag != epoch_ || newest_ - next_ < 2 || number - next_ >= newest_ - next_ - 1) return;
  Frame& frame = frames_[number];
  if (frame.IsWhole() || frame.isSound) return;
  frame.isLost = true;
  Release(frame);
  PassSoundOn();
}

int VideoReceiver::Read(FrameRoom& room, Clock::time_point now, Outbox& out) {
  lastRead_ = now;
  Repeat(now, out);
  const int state = CheckNext();
  room.number = next_ - soundsRead_;
  if (state == AV_ER_FRAME_NOT_READY) return state;
  if (state == AV_ER_LOSED_THIS_FRAME) {
    GoOn();
    return state;
  }
  const Frame& frame = frames_.at(next_);
  room.size = frame.size;
  if (frame.size > room.data.size() || frame.infoSize > room.info.size() + room.cuttableInfo) {
    return AV_ER_BUFFER_TOO_SMALL;
  }
  room.received = frame.Copy(0, room.data.first(frame.size));
  const size_t infoSize = std::min<size_t>(frame.infoSize, room.info.size());
  const size_t info = frame.Copy(frame.size, room.info.first(infoSize));
  room.infoLength = info == infoSize ? info : 0;
  statistics_.now().video_bytes_read += room.received + info;
  ++statistics_.now().video_frames_read;
  GoOn();
  return state == 0 ? static_cast<int>(room.received) : state;
}

int VideoReceiver::Drop(Clock::time_point now, Outbox& out) {
  Repeat(now, out);
  const int state = CheckNext();
  if (state == AV_ER_FRAME_NOT_READY) return state;
  const size_t before = bytes_;
  GoOn();
  statistics_.now().video_bytes_dropped += before - bytes_;
  return state;
}

void VideoReceiver::LetSoundPass(Clock::time_point now, Outbox& out) {
  constexpr std::chrono::seconds kPause{5};
  Repeat(now, out);
  if (!sendsSound_ || now - lastRead_ < kPause) return;
  while ((bytes_ > most_ / 2 || ahead() > kFarthest / 2) && next_ != nextSound_) GoOn();
}

// Returns 0 if the next frame is complete, otherwise the AV_ER_ code that describes its state.
int VideoReceiver::CheckNext() {
  constexpr size_t kManyBlocks = 4;
  auto next = frames_.find(next_);
  for (; next != frames_.end() && next->second.isSound; next = frames_.find(next_)) GoOn();
  if (next != frames_.end() && next->second.IsWhole()) return 0;
  if (resends_) {
    const bool isLost = next != frames_.end() && next->second.isLost;
    return isLost ? AV_ER_LOSED_THIS_FRAME : AV_ER_FRAME_NOT_READY;
  }
  const size_t blocks = CountBlocks(next_);
  const size_t later = blocks_ - blocks - CountBlocks(next_ + 1);
  if (blocks == 0 && blocks_ > kManyBlocks) return AV_ER_LOSED_THIS_FRAME;
  if (blocks > 0 && (later >= kManyBlocks || CountBlocks(next_ + 2) > 0)) {
    return AV_ER_FRAME_INCOMPLETE;
  }
  if (isLeftBehind_) Reset(epoch_, false);
  return AV_ER_FRAME_NOT_READY;
}

size_t VideoReceiver::CountBlocks(uint32_t number) const {
  const auto frame = frames_.find(number);
  return frame == frames_.end() ? 0 : frame->second.blocks.size();
}

void VideoReceiver::Release(Frame& frame) {
  for (const auto& [position, block] : frame.blocks) bytes_ -= block.size();
  blocks_ -= frame.blocks.size();
  frame.blocks.clear();
}

void VideoReceiver::GoOn() {
  const auto frame = frames_.find(next_);
  if (frame != frames_.end()) {
    soundsRead_ += frame->second.isSound;
    Release(frame->second);
    frames_.erase(frame);
  }
  ++next_;
  if (Earlier()(newest_, next_)) newest_ = next_;
  if (Earlier()(nextSound_, next_)) nextSound_ = next_;
}

void VideoReceiver::Reset(uint32_t epoch, bool isCertain) {
  epoch_ = epoch;
  takesAny_ = !isCertain;
  isLeftBehind_ = false;
  frames_.clear();
  bytes_ = blocks_ = 0;
  newest_ = nextSound_ = next_;
  done_.Clear();
}

}  // namespace uidl
