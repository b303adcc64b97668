// Buffers the newest frames of a connection. The device's thread writes them, and the threads that
// decode or record them read them.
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

// Only one thread may write, and each reader may be used by only one thread. All other functions
// may be called on any thread.
//
// A full buffer evicts its oldest frames, but never a frame that a reader is using. A reader that
// is too slow and has lost frames continues at the newest key frame.
class MediaBuffer {
 public:
  class Reader;

  // "capacity" is the total size of the frames that the buffer can store, in bytes.
  explicit MediaBuffer(size_t capacity);

  // Copies a frame into the buffer. The frame's data doesn't need any padding. Returns false if the
  // frame isn't stored because it is empty or too large. After a video frame has been lost in this
  // way, all video up to the next key frame is refused as well.
  bool Write(const MediaFrame& frame);

  // Discards all frames and restarts the measurement of the bit rate. Every reader continues with
  // the next frame that is written.
  void Reset();

  // Ends the current wait of every reader. For readers that aren't waiting now, ends the next wait.
  void WakeReaders();

  // Returns the average number of bytes per second since the first frame, or 0 during the first
  // second.
  int GetCurrentBitrate() const;

 private:
  struct Entry {
    MediaFrame frame;
    size_t begin = 0;  // where the frame's data begins in arena_
    size_t end = 0;    // where its padding ends
    base::Clock::time_point writeTime;
    // Number of video frames, and total size of all frames, that were written before this frame:
    uint64_t videoFramesBefore = 0;
    uint64_t bytesBefore = 0;
  };

  Entry& GetEntry(uint64_t frameNumber) { return entries_[frameNumber % entries_.size()]; }
  const Entry& GetEntry(uint64_t frameNumber) const {
    return entries_[frameNumber % entries_.size()];
  }
  bool CanRestartAtArenaBegin(size_t frameSize) const;
  std::optional<size_t> FindFreePosition(size_t begin, size_t size) const;
  void EvictFrames(size_t begin, size_t end);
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
  bool needsKeyFrame_ = false;  // video is refused until the next key frame, since a frame was lost
  uint64_t videoFrameCount_ = 0;
  uint64_t byteCount_ = 0;
  std::optional<base::Clock::time_point> firstWriteTime_;
  base::Clock::time_point lastWriteTime_;
  std::vector<Reader*> readers_;
};

// Reads the buffer's frames in their order, beginning at the newest key frame. Must be destroyed
// before its buffer.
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

  // Calls "handleFrame" for frames that the reader has read already, up to the last one. Begins at
  // an earlier key frame: "keyFrameCount" says how many key frames to go back. If the buffer has
  // fewer than that, begins at its oldest key frame.
  void ReplayFrames(int keyFrameCount, const std::function<void(const MediaFrame&)>& handleFrame);

  // The frames that the reader can read without waiting.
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
  base::Clock::time_point usedFrameWriteTime_;  // when the frame in use was written
  bool woken_ = false;
};
