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
  uint8_t value = 0;   // a number that the device adds to each frame
  bool isEnd = false;  // marks the end of a recording
};

// Reads frames on two threads, for video and sound, and passes them to onFrame. The threads end
// with this object or with the session.
class MediaReader {
 public:
  using OnFrame = std::function<void(const MediaFrame& frame)>;

  MediaReader(std::shared_ptr<AvClient> client, MediaSource source, OnFrame onFrame);
  // Waits for calls of onFrame to return, unless onFrame itself has called this destructor.
  // Afterwards onFrame isn't called again.
  ~MediaReader();

 private:
  struct Shared;

  const std::shared_ptr<Shared> shared_;
  std::thread video_;
  std::thread sound_;
};

}  // namespace uidl
