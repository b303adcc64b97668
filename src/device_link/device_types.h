// What devices send and keep, as every protocol tells it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "base/device_frame.h"
#include "ke_p2p.h"

namespace device_link {

using base::DeviceFrame;
using enum base::FrameType;

// The longest message that is taken from a device: key frames of 3840 x 2160 pixels are larger than a
// megabyte.
inline constexpr size_t kLongestIncoming = 4 << 20;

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

// How devices name the types of alarm messages. The API uses the indices.
inline constexpr const char* kAlarmTypes[] = {"text", "audio",     "small_img",
                                              "img",  "large_img", "video"};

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
