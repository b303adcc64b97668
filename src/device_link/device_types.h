// What devices send and keep, as every protocol tells it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "ke_p2p.h"

namespace device_link {

enum FrameType : unsigned int { kAudioFrame = 0, kKeyFrame = 1, kVideoFrame = 2 };

// One frame as the device sent it. Its data lies in the receive buffer: it is good during the call
// only.
struct DeviceFrame {
  std::span<const uint8_t> data;
  unsigned int type = kAudioFrame;  // types that FrameType lacks are passed on as they are
  uint64_t timeMs = 0;              // the device's clock
  std::string codec;  // "H264", "H265", "G711A"...; empty when the device doesn't tell

  unsigned int width = 0;  // these two for pictures
  unsigned int height = 0;
  unsigned int sampleRate = 0;  // these three for sound
  unsigned int sampleWidth = 0;
  unsigned int channels = 0;
};

// The streams of one channel, in the order of their numbers.
struct _tagStreamDes {
  struct Stream {
    std::string codec;
    uint32_t width = 0;
    uint32_t height = 0;
  };
  static constexpr size_t kMaxStreams = 10;
  std::vector<Stream> streams;
};

// Recordings of some channels (0 to 127) between two times (seconds since 1970).
struct RecordRange {
  std::vector<uint8_t> channels;
  int start = 0;
  int end = 0;
  int type = 0;  // the device's own number for a kind of recording
};

// What a camera can be told to do.
struct RemotePtz {
  // The numbers are the bubble protocol's.
  enum REMOTE_PTZ_CMD {
    kUp,
    kDown,
    kLeft,
    kRight,
    kAuto,
    kFocusFar,
    kFocusNear,
    kZoomIn,
    kZoomOut,
    kIrisOpen,
    kIrisClose,
    kAux1,
    kAux2,
    kPresetSet,
    kPresetClear,
    kPresetGo,
    kNone,
  };
};

}  // namespace device_link
