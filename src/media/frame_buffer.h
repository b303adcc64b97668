// The newest frames of a connection, between the device's thread and those that use them.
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

// One thread writes, and each reader belongs to one thread. A full buffer gives up its oldest
// frames, never one that a reader is using. A reader that is so late that it has lost frames goes
// on at the newest key frame. All other operations may come from any thread.
class MediaBuffer {
 public:
  class Reader;

  explicit MediaBuffer(size_t capacity);  // bytes of frames that it holds

  // Copies a frame, which needn't be padded. False: it is empty or too large. After a lost video
  // frame the video goes on at the next key frame.
  bool Write(const MediaFrame& frame);

  // Forgets all frames and restarts the meters. What is written next is what every reader reads
  // next.
  void Reset();

  // Ends the waiting of every reader: of one that doesn't wait now, its next.
  void WakeReaders();

  // Bytes a second since the first frame; 0 during the first second.
  int GetCurrentBitrate() const;

 private:
  struct Entry {
    MediaFrame frame;
    size_t begin = 0;  // in arena_
    size_t end = 0;
    base::Clock::time_point writeTime;
    // Written before it:
    uint64_t videoFramesBefore = 0;  // frames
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
  // Guarded by mutex_. Frames have running numbers; those from oldest_ up to next_ are here.
  std::vector<Entry> entries_;
  uint64_t oldestFrame_ = 1;
  uint64_t nextFrame_ = 1;
  uint64_t newestKeyFrame_ = 0;
  size_t writePosition_ = 0;
  bool needsKeyFrame_ = false;  // until the next key frame
  uint64_t videoFrameCount_ = 0;
  uint64_t byteCount_ = 0;
  std::optional<base::Clock::time_point> firstWriteTime_;
  base::Clock::time_point lastWriteTime_;
  std::vector<Reader*> readers_;
};

// Begins at the newest key frame. Ends before its buffer does.
class MediaBuffer::Reader {
 public:
  explicit Reader(MediaBuffer& buffer);
  ~Reader();
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  MediaBuffer& buffer() const { return buffer_; }

  // The next frame, for which it waits until the deadline. The frame's data stays in the buffer and
  // is good until this reader's next call or end.
  std::optional<MediaFrame> Read(base::Clock::time_point deadline);

  // Whether the frame that it has read last had waited so long, and a newer key frame is there.
  bool CanSkipToNewerKeyFrame(base::milliseconds minDelay) const;

  // Hands out what it has read since one of the last key frames once more: from that key frame up to
  // the newest frame that it has read. It goes back over so many key frames, or as many as are still
  // in the buffer.
  void ReplayFrames(int keyFrameCount, const std::function<void(const MediaFrame&)>& handleFrame);

  // What it could read at once.
  struct UnreadFrames {
    int videoFrames = 0;
    size_t bytes = 0;
  };
  UnreadFrames CountUnreadFrames() const;

 private:
  friend class MediaBuffer;
  MediaFrame AcquireFrame(uint64_t frameNumber);

  MediaBuffer& buffer_;
  // Guarded by the buffer's mutex_:
  uint64_t nextFrame_ = 0;  // number of the next frame; below the buffer's oldest_: frames are lost
  size_t usedBegin_ = 0;    // the frame in use, in the arena
  size_t usedEnd_ = 0;
  base::Clock::time_point usedFrameWriteTime_;  // when that frame was written
  bool woken_ = false;
};
