// Pictures and sound of one channel of a device, as its application sends them.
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
  uint8_t value = 0;   // the device's own
  bool isEnd = false;  // of a recording
};

// Reads on two threads until it ends, the recording is over or the session has ended.
class MediaReader {
 public:
  using OnFrame = std::function<void(const MediaFrame& frame)>;

  MediaReader(std::shared_ptr<AvClient> client, MediaSource source, OnFrame onFrame);
  // Once it has returned, nothing more is called; only a call that comes from there goes on.
  ~MediaReader();

 private:
  struct Shared;

  const std::shared_ptr<Shared> shared_;
  std::thread video_;
  std::thread sound_;
};

}  // namespace uidl
