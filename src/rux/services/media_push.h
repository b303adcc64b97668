// Sends live audio and video of several sources over one stream. Frames are queued until the stream
// has free space. Frames that have waited too long are discarded, so that sound and video aren't
// delayed on a slow connection.
//
// Each frame is sent with one SendData:
//
//    0  u32  number of the source, big-endian
//    4  u8   bits 0 and 1: type of the frame; bits 2 to 7: tag that the application has chosen
//    5       content of the frame
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "rux.h"
#include "rux/core/version_rules.h"
#include "rux/services/stream_output.h"

namespace rux {

// All functions can be called from any thread.
class CMediaPush : public IMediaPush {
 public:
  // Called when the stream hasn't accepted all frames. "kind" is 0 if audio frames are still
  // queued, and 1 if only video frames are. "audioFrames" is the number of queued audio frames.
  using OnFramesLeft = std::function<void(int kind, int audioFrames)>;

  CMediaPush(StreamOutput& stream, Version version, OnFramesLeft onFramesLeft = nullptr);

  void SendFrame(unsigned source, unsigned char* data, int length, int type, int tag) override;
  int SetAudioFrameMaxCount(int count) override;
  int SendFrames() override;
  void Reset() override;

  // Discards all queued frames. Unlike after Reset, the next video frame needn't be a key frame.
  void DiscardAllFrames();

 private:
  struct Frame {
    Time queuedAt;
    bool isKeyFrame;
    std::string data;
  };
  using Queue = std::deque<Frame>;
  struct SourceQueues {
    std::map<uint32_t, Queue> bySource;
    // The source whose frame SendOneFramePerSource couldn't send, because the stream was full. The
    // next call continues with this source.
    std::optional<uint32_t> nextSource;

    size_t CountFrames() const;
    Time GetTimeOfOldestFrame() const;
  };

  void DiscardLateFrames();
  bool SendOldestFrame(Queue& queue);
  bool SendAllFrames(SourceQueues& queues);
  bool SendOneFramePerSource(SourceQueues& queues);
  std::optional<int> SendFramesByPriority();
  void SendAudioAndVideoAlternately();

  StreamOutput& stream_;
  const Version version_;
  const OnFramesLeft onFramesLeft_;

  std::mutex mutex_;
  // Guarded by mutex_:
  SourceQueues data_, audio_, video_;
  bool hasKeyFrame_ = false;
  // Sources whose video frames were discarded. Their next video frame must be a key frame.
  std::set<uint32_t> sourcesNeedingKeyFrame_;
  size_t maxAudioFrames_;  // how many audio frames of each source can be queued
};

}  // namespace rux
