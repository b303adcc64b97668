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

// One thread writes, and each reader has a thread of its own. A full buffer gives up its oldest
// frames, never one that a reader is using. A reader that is so late that it has lost frames goes
// on at the newest key frame. All other operations may come from any thread.
class MediaBuffer {
 public:
  class Reader;

  explicit MediaBuffer(size_t size);  // bytes of frames that it holds

  // Copies a frame, which needn't be padded. False: it is empty or too large. After a lost video
  // frame the video goes on at the next key frame.
  bool Write(const MediaFrame& frame);

  // Forgets all frames and restarts the meters. What is written next is what every reader reads
  // next.
  void Reset();

  // Ends the waiting of every reader: of one that doesn't wait now, its next.
  void Wake();

  // Bytes a second since the first frame; 0 during the first second.
  int GetCurrentBitrate() const;

 private:
  struct Entry {
    MediaFrame frame;
    size_t begin = 0;  // in arena_
    size_t end = 0;
    // Written before it:
    uint64_t videoBefore = 0;  // frames
    uint64_t bytesBefore = 0;
  };

  Entry& At(uint64_t number) { return entries_[number % entries_.size()]; }
  const Entry& At(uint64_t number) const { return entries_[number % entries_.size()]; }
  bool CanStartOver(size_t size) const;
  std::optional<size_t> FindRoom(size_t begin, size_t size) const;
  void MakeRoom(size_t begin, size_t end);
  void GiveBackMemory();
  uint64_t NextFor(const Reader& reader) const;

  const size_t size_;
  const std::unique_ptr<uint8_t[]> arena_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_. Frames have running numbers; those from oldest_ up to next_ are here.
  std::vector<Entry> entries_;
  uint64_t oldest_ = 1;
  uint64_t next_ = 1;
  uint64_t newestKeyFrame_ = 0;
  size_t writePosition_ = 0;
  bool videoLost_ = false;  // until the next key frame
  uint64_t videoFrames_ = 0;
  uint64_t bytes_ = 0;
  std::optional<base::Clock::time_point> firstWrite_;
  base::Clock::time_point lastWrite_;
  std::vector<Reader*> readers_;
};

// Begins at the newest key frame. Ends before its buffer does.
class MediaBuffer::Reader {
 public:
  explicit Reader(MediaBuffer& buffer);
  ~Reader();
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  // The next frame, for which it waits until the deadline. The frame's data stays in the buffer and
  // is good until this reader's next call or end.
  std::optional<MediaFrame> Read(base::Clock::time_point deadline);

  // Hands out what it has read since one of the last key frames once more: from that key frame up to
  // the newest frame that it has read. It goes back over so many key frames, or as many as are still
  // in the buffer.
  void Repeat(int keyFrames, const std::function<void(const MediaFrame&)>& use);

  // What it could read at once.
  struct Unread {
    int videoFrames = 0;
    size_t bytes = 0;
    bool hasKeyFrame = false;
  };
  Unread CountUnread() const;

 private:
  friend class MediaBuffer;
  MediaFrame Use(uint64_t number);

  MediaBuffer& buffer_;
  // Guarded by the buffer's mutex_:
  uint64_t next_ = 0;     // number of the next frame; below the buffer's oldest_: frames are lost
  size_t usedBegin_ = 0;  // the frame in use, in the arena
  size_t usedEnd_ = 0;
  bool woken_ = false;
};
