#include "media/frame_buffer.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

using base::Clock;

namespace {

// Returns complete memory pages to the system. They get new memory when they are written to again.
void GiveBackPages(std::span<uint8_t> memory) {
  constexpr size_t kLargestPage = 64 * 1024;
  void* begin = memory.data();
  size_t size = memory.size();
  if (std::align(kLargestPage, kLargestPage, begin, size)) {
    madvise(begin, size / kLargestPage * kLargestPage, MADV_DONTNEED);
  }
}

}  // namespace

MediaBuffer::MediaBuffer(size_t size)
    : size_(size), arena_(std::make_unique_for_overwrite<uint8_t[]>(size)), entries_(256) {}

bool MediaBuffer::Write(const MediaFrame& frame) {
  if (frame.data.empty()) return false;
  const bool isKeyFrame = frame.type == media::FrameType::kKeyFrame;
  {
    const std::lock_guard lock(mutex_);
    if (frame.IsVideo() && videoLost_ && !isKeyFrame) return false;

    const size_t room = frame.data.size() + MediaFrame::kPadding;
    const bool startsOver = isKeyFrame && CanStartOver(room);
    const std::optional<size_t> begin = FindRoom(startsOver ? 0 : writePosition_, room);
    if (frame.IsVideo()) videoLost_ = !begin;
    if (!begin) return false;

    MakeRoom(*begin, *begin + room);
    uint8_t* const data = arena_.get() + *begin;
    std::memcpy(data, frame.data.data(), frame.data.size());
    std::memset(data + frame.data.size(), 0, MediaFrame::kPadding);

    lastWrite_ = Clock::now();
    Entry& entry = At(next_);
    entry = {.frame = frame,
             .begin = *begin,
             .end = *begin + room,
             .written = lastWrite_,
             .videoBefore = videoFrames_,
             .bytesBefore = bytes_};
    entry.frame.data = {data, frame.data.size()};
    if (isKeyFrame) newestKeyFrame_ = next_;
    ++next_;
    writePosition_ = entry.end;

    if (frame.IsVideo()) ++videoFrames_;
    bytes_ += frame.data.size();
    if (!firstWrite_) firstWrite_ = lastWrite_;
  }
  changed_.notify_all();
  return true;
}

// Returns whether to store a new key frame at the beginning of the arena. As long as the readers
// keep up, a stream then uses only two areas in turn, each for the frames from one key frame to the
// next. This saves memory, because 64 windows would otherwise fill 64 complete arenas.
bool MediaBuffer::CanStartOver(size_t size) const {
  // When key frames are this close together, older frames must stay in the buffer: a recording
  // needs several frames before it can begin.
  constexpr uint64_t kFewFrames = 10;
  if (newestKeyFrame_ < oldest_ || next_ - newestKeyFrame_ < kFewFrames) return false;
  const size_t keyFrame = At(newestKeyFrame_).begin;
  return size <= keyFrame && keyFrame < writePosition_ &&
         std::ranges::all_of(readers_,
                             [&](const Reader* reader) { return NextFor(*reader) == next_; });
}

// Returns the first position with enough space that doesn't overlap a frame in use. Searches from
// "begin" to the end of the arena, then from the start of the arena. Returns nullopt if there is
// none.
std::optional<size_t> MediaBuffer::FindRoom(size_t begin, size_t size) const {
  if (size > size_) return std::nullopt;
  bool fromStart = false;
  for (;;) {
    if (begin + size > size_) {
      if (fromStart) return std::nullopt;
      fromStart = true;
      begin = 0;
    }
    const auto inTheWay = std::ranges::find_if(readers_, [&](const Reader* reader) {
      return reader->usedBegin_ < begin + size && begin < reader->usedEnd_;
    });
    if (inTheWay == readers_.end()) return begin;
    begin = (*inTheWay)->usedEnd_;
  }
}

// Evicts the oldest frames, as far as a new frame from "begin" to "end" would overwrite them. Also
// enlarges entries_ if it is full.
void MediaBuffer::MakeRoom(size_t begin, size_t end) {
  const bool fromStart = begin < writePosition_;
  const auto isOverwritten = [&](const Entry& entry) {
    const bool behindNewest = entry.begin >= writePosition_;
    return fromStart ? behindNewest || entry.begin < end : behindNewest && entry.begin < end;
  };
  while (oldest_ < next_ && isOverwritten(At(oldest_))) ++oldest_;

  if (next_ - oldest_ < entries_.size()) return;
  std::vector<Entry> larger(2 * entries_.size());
  for (uint64_t number = oldest_; number < next_; ++number)
    larger[number % larger.size()] = At(number);
  entries_ = std::move(larger);
}

void MediaBuffer::Reset() {
  const std::lock_guard lock(mutex_);
  oldest_ = next_;
  writePosition_ = 0;  // so that a series of short streams doesn't fill the complete arena
  GiveBackMemory();
  for (Reader* reader : readers_) reader->next_ = next_;
  videoLost_ = false;
  videoFrames_ = 0;
  bytes_ = 0;
  firstWrite_.reset();
}

// Returns the arena's memory to the system, except for the range that contains the frames in use. A
// recording may have filled the complete arena.
void MediaBuffer::GiveBackMemory() {
  size_t usedBegin = size_;
  size_t usedEnd = 0;
  for (const Reader* reader : readers_) {
    if (reader->usedBegin_ == reader->usedEnd_) continue;
    usedBegin = std::min(usedBegin, reader->usedBegin_);
    usedEnd = std::max(usedEnd, reader->usedEnd_);
  }
  GiveBackPages({arena_.get(), usedBegin});
  GiveBackPages({arena_.get() + usedEnd, size_ - usedEnd});
}

void MediaBuffer::Wake() {
  {
    const std::lock_guard lock(mutex_);
    for (Reader* reader : readers_) reader->woken_ = true;
  }
  changed_.notify_all();
}

int MediaBuffer::GetCurrentBitrate() const {
  const std::lock_guard lock(mutex_);
  if (!firstWrite_) return 0;
  const std::chrono::duration<double> time = lastWrite_ - *firstWrite_;
  return time.count() > 1 ? static_cast<int>(bytes_ / time.count()) : 0;
}

// Returns the number of the frame that the reader gets next, or nextFrame_ if it has to wait.
uint64_t MediaBuffer::NextFor(const Reader& reader) const {
  if (reader.next_ >= oldest_) return reader.next_;
  return newestKeyFrame_ >= oldest_ ? newestKeyFrame_ : next_;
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
  buffer_.changed_.wait_until(lock, deadline,
                              [&] { return woken_ || buffer_.NextFor(*this) != buffer_.next_; });

  const uint64_t number = buffer_.NextFor(*this);
  if (number == buffer_.next_) {
    woken_ = false;
    return std::nullopt;
  }
  return Use(number);
}

MediaFrame MediaBuffer::Reader::Use(uint64_t number) {
  const Entry& entry = buffer_.At(number);
  next_ = number + 1;
  usedBegin_ = entry.begin;
  usedEnd_ = entry.end;
  usedSince_ = entry.written;
  return entry.frame;
}

bool MediaBuffer::Reader::CanSkipAhead(base::milliseconds waited) const {
  const std::lock_guard lock(buffer_.mutex_);
  return buffer_.newestKeyFrame_ >= next_ && Clock::now() - usedSince_ > waited;
}

void MediaBuffer::Reader::Repeat(int keyFrames, const std::function<void(const MediaFrame&)>& use) {
  Reader again(buffer_);
  std::unique_lock lock(buffer_.mutex_);
  const uint64_t end = next_;
  uint64_t begin = end;
  for (uint64_t number = end; number > buffer_.oldest_ && keyFrames > 0;) {
    if (buffer_.At(--number).frame.type != media::FrameType::kKeyFrame) continue;
    begin = number;
    --keyFrames;
  }

  for (uint64_t number = begin; number < end && number >= buffer_.oldest_; ++number) {
    const MediaFrame frame = again.Use(number);
    lock.unlock();
    use(frame);
    lock.lock();
  }
}

MediaBuffer::Reader::Unread MediaBuffer::Reader::CountUnread() const {
  const std::lock_guard lock(buffer_.mutex_);
  const uint64_t number = buffer_.NextFor(*this);
  if (number == buffer_.next_) return {};
  const Entry& next = buffer_.At(number);
  return {.videoFrames = static_cast<int>(buffer_.videoFrames_ - next.videoBefore),
          .bytes = buffer_.bytes_ - next.bytesBefore};
}
