// Buffers the newest frames of a connection. The thread that receives them from the device writes
// to the buffer, and the threads that decode or record video read from it.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "media/frame.h"

// Only one thread at a time may call Write, and each Reader may be used by only one thread. All
// other functions are thread-safe.
//
// A full buffer evicts its oldest frames, but never a frame that a reader is using. A reader that
// is too slow and has lost frames continues at the newest key frame.
class MediaBuffer {
 public:
  class Reader;

  // "capacity" is the total size of the frames that the buffer can store, in bytes.
  explicit MediaBuffer(size_t capacity);

  // Copies a frame into the buffer. Returns false if the frame is empty or too large. After a video
  // frame that is too large, all video is refused up to the next key frame.
  bool Write(const MediaFrame& frame);

  // Discards all frames and restarts the measurement of the bit rate. Every reader continues with
  // the next frame that is written.
  void DiscardAllFrames();

  // Interrupts all readers that are waiting for a frame: Reader::Read returns nullopt. If a reader
  // isn't waiting now, its next wait is interrupted.
  void WakeReaders();

  // Returns the average number of bytes per second since the first frame, or 0 during the first
  // second.
  int GetCurrentBitrate() const;

 private:
  struct Entry {
    MediaFrame frame;
    // The part of arena_ that the frame occupies: its data, and the padding after the data.
    size_t begin = 0;
    size_t end = 0;
    base::Clock::time_point writeTime;
    uint64_t videoFramesBefore = 0;  // number of video frames that were written before this frame
    uint64_t bytesBefore = 0;        // total size of all frames that were written before this frame
  };

  Entry& GetEntry(uint64_t frameNumber) { return entries_[frameNumber % entries_.size()]; }
  const Entry& GetEntry(uint64_t frameNumber) const {
    return entries_[frameNumber % entries_.size()];
  }
  bool ShouldStoreAtBufferStart(size_t keyFrameSize) const;
  std::optional<size_t> FindFreePosition(size_t begin, size_t size) const;
  void EvictOverwrittenFrames(size_t writeBegin, size_t writeEnd);
  void ReleaseUnusedMemory();
  uint64_t GetNextFrameNumber(const Reader& reader) const;

  const size_t capacity_;
  const std::unique_ptr<uint8_t[]> arena_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_. Frames are numbered in the order in which they are written. The buffer
  // contains the frames from oldestFrame_ up to nextFrame_ - 1.
  std::vector<Entry> entries_;
  uint64_t oldestFrame_ = 1;
  uint64_t nextFrame_ = 1;
  uint64_t newestKeyFrame_ = 0;
  size_t writePosition_ = 0;
  // Set when a video frame doesn't fit into the buffer. Video is then refused up to the next key
  // frame.
  bool needsKeyFrame_ = false;
  uint64_t videoFrameCount_ = 0;
  uint64_t byteCount_ = 0;
  std::optional<base::Clock::time_point> firstWriteTime_;
  base::Clock::time_point lastWriteTime_;
  std::vector<Reader*> readers_;
};

// Reads the buffer's frames in the order in which they were written, beginning at the newest key
// frame. Must be destroyed before its buffer.
class MediaBuffer::Reader {
 public:
  explicit Reader(MediaBuffer& buffer);
  ~Reader();
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  MediaBuffer& buffer() const { return buffer_; }

  // Returns the next frame. Waits for it until the deadline, and returns nullopt if none has
  // arrived by then. The frame's data stays in the buffer, and is valid until the next call of Read
  // or until the reader is destroyed.
  std::optional<MediaFrame> Read(base::Clock::time_point deadline);

  // Returns whether the reader is late and can catch up: the frame that it read last was written
  // more than "minDelay" ago, and the buffer contains a newer key frame.
  bool CanSkipToNewerKeyFrame(base::milliseconds minDelay) const;

  // Calls "handleFrame" again for the newest frames that the reader has already read. Begins at the
  // newest key frame if "keyFrameCount" is 1, at the key frame before it if it is 2, and so on.
  void ReplayFrames(int keyFrameCount, const std::function<void(const MediaFrame&)>& handleFrame);

  // How far the reader is behind the newest frame. "bytes" also includes the sound frames.
  struct UnreadFrames {
    int videoFrames = 0;
    size_t bytes = 0;
  };
  UnreadFrames CountUnreadFrames() const;

 private:
  friend class MediaBuffer;
  MediaFrame AcquireFrame(uint64_t frameNumber);

  MediaBuffer& buffer_;
  // Guarded by the buffer's mutex_. nextFrame_ is the number of the frame to read next. If it is
  // less than the buffer's oldestFrame_, the reader has lost frames.
  uint64_t nextFrame_ = 0;
  size_t usedBegin_ = 0;  // where the frame that the reader is using begins in the arena
  size_t usedEnd_ = 0;
  // The write time of the latest frame that this reader has read. It shows how late the reader is.
  base::Clock::time_point usedFrameWriteTime_;
  bool woken_ = false;
};
