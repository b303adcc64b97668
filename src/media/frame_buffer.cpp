#include "media/frame_buffer.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

using base::Clock;

namespace {

// Returns all complete pages of this memory to the system. The memory can still be used: the system
// provides new pages when the program writes to it.
void ReleasePages(std::span<uint8_t> memory) {
  constexpr size_t kLargestPage = 64 * 1024;
  void* begin = memory.data();
  size_t size = memory.size();
  if (std::align(kLargestPage, kLargestPage, begin, size)) {
    madvise(begin, size / kLargestPage * kLargestPage, MADV_DONTNEED);
  }
}

}  // namespace

MediaBuffer::MediaBuffer(size_t capacity)
    : capacity_(capacity),
      arena_(std::make_unique_for_overwrite<uint8_t[]>(capacity)),
      entries_(256) {}

bool MediaBuffer::Write(const MediaFrame& frame) {
  if (frame.data.empty()) return false;
  const bool isKeyFrame = frame.type == media::FrameType::kKeyFrame;
  {
    const std::lock_guard lock(mutex_);
    if (frame.IsVideo() && needsKeyFrame_ && !isKeyFrame) return false;

    const size_t paddedSize = frame.data.size() + MediaFrame::kPadding;
    const bool restartsAtBegin = isKeyFrame && ShouldStoreAtBufferStart(paddedSize);
    const std::optional<size_t> begin =
        FindFreePosition(restartsAtBegin ? 0 : writePosition_, paddedSize);
    if (frame.IsVideo()) needsKeyFrame_ = !begin;
    if (!begin) return false;

    EvictOverwrittenFrames(*begin, *begin + paddedSize);
    uint8_t* const data = arena_.get() + *begin;
    std::memcpy(data, frame.data.data(), frame.data.size());
    std::memset(data + frame.data.size(), 0, MediaFrame::kPadding);

    lastWriteTime_ = Clock::now();
    Entry& entry = GetEntry(nextFrame_);
    entry = {.frame = frame,
             .begin = *begin,
             .end = *begin + paddedSize,
             .writeTime = lastWriteTime_,
             .videoFramesBefore = videoFrameCount_,
             .bytesBefore = byteCount_};
    entry.frame.data = {data, frame.data.size()};
    if (isKeyFrame) newestKeyFrame_ = nextFrame_;
    ++nextFrame_;
    writePosition_ = entry.end;

    if (frame.IsVideo()) ++videoFrameCount_;
    byteCount_ += frame.data.size();
    if (!firstWriteTime_) firstWriteTime_ = lastWriteTime_;
  }
  changed_.notify_all();
  return true;
}

// Returns whether to store a new key frame at the beginning of the buffer's memory, even if there
// is space after the newest frame. This way, a stream with fast readers uses only a small part of
// the memory.
bool MediaBuffer::ShouldStoreAtBufferStart(size_t keyFrameSize) const {
  // When key frames are this close together, older frames must stay in the buffer: a recording
  // needs several frames before it can begin.
  constexpr uint64_t kFewFrames = 10;
  if (newestKeyFrame_ < oldestFrame_ || nextFrame_ - newestKeyFrame_ < kFewFrames) return false;
  const size_t keyFrame = GetEntry(newestKeyFrame_).begin;
  return keyFrameSize <= keyFrame && keyFrame < writePosition_ &&
         std::ranges::all_of(readers_, [&](const Reader* reader) {
           return GetNextFrameNumber(*reader) == nextFrame_;
         });
}

// Returns a position in the arena at which "size" bytes can be written without changing a frame
// that a reader is using. Searches from "begin" on, then from the arena's start. Returns nullopt if
// there is no such position.
std::optional<size_t> MediaBuffer::FindFreePosition(size_t begin, size_t size) const {
  if (size > capacity_) return std::nullopt;
  bool fromStart = false;
  for (;;) {
    if (begin + size > capacity_) {
      if (fromStart) return std::nullopt;
      fromStart = true;
      begin = 0;
    }
    const auto overlappingReader = std::ranges::find_if(readers_, [&](const Reader* reader) {
      return reader->usedBegin_ < begin + size && begin < reader->usedEnd_;
    });
    if (overlappingReader == readers_.end()) return begin;
    begin = (*overlappingReader)->usedEnd_;
  }
}

// Evicts the frames that a new frame from "writeBegin" to "writeEnd" in the arena will overwrite.
// Also enlarges entries_ if it is full.
void MediaBuffer::EvictOverwrittenFrames(size_t writeBegin, size_t writeEnd) {
  const bool fromStart = writeBegin < writePosition_;
  const auto isOverwritten = [&](const Entry& entry) {
    const bool behindNewest = entry.begin >= writePosition_;
    return fromStart ? behindNewest || entry.begin < writeEnd
                     : behindNewest && entry.begin < writeEnd;
  };
  while (oldestFrame_ < nextFrame_ && isOverwritten(GetEntry(oldestFrame_))) ++oldestFrame_;

  if (nextFrame_ - oldestFrame_ < entries_.size()) return;
  std::vector<Entry> larger(2 * entries_.size());
  for (uint64_t number = oldestFrame_; number < nextFrame_; ++number)
    larger[number % larger.size()] = GetEntry(number);
  entries_ = std::move(larger);
}

void MediaBuffer::DiscardAllFrames() {
  const std::lock_guard lock(mutex_);
  oldestFrame_ = nextFrame_;
  // Continue at the beginning of the arena, so that a series of short streams uses only a small
  // part of its memory.
  writePosition_ = 0;
  ReleaseUnusedMemory();
  for (Reader* reader : readers_) reader->nextFrame_ = nextFrame_;
  needsKeyFrame_ = false;
  videoFrameCount_ = 0;
  byteCount_ = 0;
  firstWriteTime_.reset();
}

// Returns the arena's memory to the system, except for the range that contains the frames in use.
// Otherwise a connection that has played a recording would keep the memory of a full arena.
void MediaBuffer::ReleaseUnusedMemory() {
  size_t usedBegin = capacity_;
  size_t usedEnd = 0;
  for (const Reader* reader : readers_) {
    if (reader->usedBegin_ == reader->usedEnd_) continue;
    usedBegin = std::min(usedBegin, reader->usedBegin_);
    usedEnd = std::max(usedEnd, reader->usedEnd_);
  }
  ReleasePages({arena_.get(), usedBegin});
  ReleasePages({arena_.get() + usedEnd, capacity_ - usedEnd});
}

void MediaBuffer::WakeReaders() {
  {
    const std::lock_guard lock(mutex_);
    for (Reader* reader : readers_) reader->woken_ = true;
  }
  changed_.notify_all();
}

int MediaBuffer::GetCurrentBitrate() const {
  const std::lock_guard lock(mutex_);
  if (!firstWriteTime_) return 0;
  const std::chrono::duration<double> time = lastWriteTime_ - *firstWriteTime_;
  return time.count() > 1 ? static_cast<int>(byteCount_ / time.count()) : 0;
}

// Returns the number of the frame that the reader gets next. If the reader has to wait for a new
// frame, returns nextFrame_, which is the number that the new frame will have.
uint64_t MediaBuffer::GetNextFrameNumber(const Reader& reader) const {
  if (reader.nextFrame_ >= oldestFrame_) return reader.nextFrame_;
  return newestKeyFrame_ >= oldestFrame_ ? newestKeyFrame_ : nextFrame_;
}

MediaBuffer::Reader::Reader(MediaBuffer& buffer) : buffer_(buffer) {
  const std::lock_guard lock(buffer_.mutex_);
  buffer_.readers_.push_back(this);
}

MediaBuffer::Reader::~Reader() {
  const std::lock_guard lock(buffer_.mutex_);
  std::erase(buffer_.readers_, this);
}

std::optional<MediaFrame> MediaBuffer::Reader::Read(Clock::time_point deadline) {
  std::unique_lock lock(buffer_.mutex_);
  usedBegin_ = usedEnd_ = 0;
  buffer_.changed_.wait_until(lock, deadline, [&] {
    return woken_ || buffer_.GetNextFrameNumber(*this) != buffer_.nextFrame_;
  });

  const uint64_t number = buffer_.GetNextFrameNumber(*this);
  if (number == buffer_.nextFrame_) {
    woken_ = false;
    return std::nullopt;
  }
  return AcquireFrame(number);
}

MediaFrame MediaBuffer::Reader::AcquireFrame(uint64_t frameNumber) {
  const Entry& entry = buffer_.GetEntry(frameNumber);
  nextFrame_ = frameNumber + 1;
  usedBegin_ = entry.begin;
  usedEnd_ = entry.end;
  usedFrameWriteTime_ = entry.writeTime;
  return entry.frame;
}

bool MediaBuffer::Reader::CanSkipToNewerKeyFrame(base::milliseconds minDelay) const {
  const std::lock_guard lock(buffer_.mutex_);
  return buffer_.newestKeyFrame_ >= nextFrame_ && Clock::now() - usedFrameWriteTime_ > minDelay;
}

void MediaBuffer::Reader::ReplayFrames(int keyFrameCount,
                                       const std::function<void(const MediaFrame&)>& handleFrame) {
  Reader replayReader(buffer_);
  std::unique_lock lock(buffer_.mutex_);
  const uint64_t end = nextFrame_;
  uint64_t begin = end;
  for (uint64_t number = end; number > buffer_.oldestFrame_ && keyFrameCount > 0;) {
    if (buffer_.GetEntry(--number).frame.type != media::FrameType::kKeyFrame) continue;
    begin = number;
    --keyFrameCount;
  }

  for (uint64_t number = begin; number < end && number >= buffer_.oldestFrame_; ++number) {
    const MediaFrame frame = replayReader.AcquireFrame(number);
    lock.unlock();
    handleFrame(frame);
    lock.lock();
  }
}

MediaBuffer::Reader::UnreadFrames MediaBuffer::Reader::CountUnreadFrames() const {
  const std::lock_guard lock(buffer_.mutex_);
  const uint64_t number = buffer_.GetNextFrameNumber(*this);
  if (number == buffer_.nextFrame_) return {};
  const Entry& next = buffer_.GetEntry(number);
  return {.videoFrames = static_cast<int>(buffer_.videoFrameCount_ - next.videoFramesBefore),
          .bytes = buffer_.byteCount_ - next.bytesBefore};
}
