// Receives the video and sound of one channel of a device.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <thread>

#include "base/device_frame.h"
#include "uidl/media/av_client.h"

namespace uidl {

enum class MediaSource { kLive, kRecording };

struct MediaFrame : base::DeviceFrame {
  // AV_FrameInfo::value of a video frame (av.h): a number whose meaning depends on the device
  uint8_t value = 0;
  bool isEnd = false;  // marks the end of a recording
};

// Reads video and sound on two threads, and passes the frames to onFrame. The threads end when this
// object is destroyed or the session ends.
class MediaReader {
 public:
  using OnFrame = std::function<void(const MediaFrame& frame)>;

  MediaReader(std::shared_ptr<AvClient> client, MediaSource source, OnFrame onFrame);
  // Waits until running calls of onFrame have returned, unless onFrame itself has called this
  // destructor. No new calls follow.
  ~MediaReader();

 private:
  struct Shared;

  const std::shared_ptr<Shared> shared_;
  std::thread video_;
  std::thread sound_;
};

}  // namespace uidl
