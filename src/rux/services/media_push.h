// Audio and video of several sources on one stream. Frames wait here until the stream has room, and
// what is no longer worth sending is left out: on a narrow line sound and pictures are incomplete, but
// not late.
//
// A frame on the stream is one piece of data:
//    0  u32  source, big-endian
//    4  u8   bits 0 and 1: kind; from bit 2 on: the caller's tag
//    5       the frame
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
#include "rux/core/rules.h"
#include "rux/services/carrier.h"

namespace rux {

// Any thread may call it.
class CMediaPush : public IMediaPush {
 public:
  // Hears what a try to send has left: 0 audio or 1 only video, and the number of audio frames.
  using OnLeft = std::function<void(int kind, int audioFrames)>;

  CMediaPush(Carrier& stream, Version version, OnLeft onLeft = nullptr);

  void SendFrame(unsigned source, unsigned char* data, int length, int type, int tag) override;
  int SetAudioFrameMaxCount(int count) override;
  int SendFrames() override;
  void Reset() override;

  void Clear();  // without forgetting that there was a key frame

 private:
  struct Frame {
    Time since;
    bool isKey;
    std::string bytes;
  };
  using Queue = std::deque<Frame>;
  struct Frames {
    std::map<uint32_t, Queue> bySource;
    std::optional<uint32_t> next;  // where a turn that was refused goes on

    size_t Count() const;
    Time Oldest() const;
  };

  void LeaveOutLateFrames();
  bool Send(Queue& frames);
  bool SendAll(Frames& frames);
  bool SendTurn(Frames& frames);
  std::optional<int> SendInOrder();
  void SendInTurns();

  Carrier& stream_;
  const Version version_;
  const OnLeft onLeft_;

  std::mutex mutex_;
  // Guarded by mutex_:
  Frames data_, audio_, video_;
  bool hasKeyFrame_ = false;
  std::set<uint32_t> wantKeyFrames_;  // sources of which pictures have been left out
  size_t mostAudioFrames_;
};

}  // namespace rux
