// Types that all device protocols use, for streams, recordings, alarms and PTZ commands.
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

// The maximum size of a message from a device. A key frame of 3840 x 2160 pixels can be larger than
// a megabyte.
inline constexpr size_t kMaxIncomingMessageSize = 4 << 20;

// The reason why a connection has ended, in words for the log.
using DisconnectReason = std::string;

// Describes the streams of one channel. A stream's number is its index in "streams".
struct _tagStreamDes {
  struct Stream {
    std::string codec;
    uint32_t width = 0;
    uint32_t height = 0;
  };
  static constexpr size_t kMaxStreams = 10;
  std::vector<Stream> streams;
};

// Selects recordings on a device by channel (0 to 127), time (in seconds since 1970) and type.
struct RecordRange {
  std::vector<uint8_t> channels;
  int start = 0;
  int end = 0;
  int type = 0;  // one bit for each recording type to look for; 15 selects all types
};

// The names of the alarm message types in the device protocols. The functions of ke_p2p.h identify
// a type by its index in this array.
inline constexpr const char* kAlarmTypes[] = {"text", "audio",     "small_img",
                                              "img",  "large_img", "video"};

// PTZ commands (pan, tilt, zoom), which move a camera or control its lens.
struct RemotePtz {
  // The bubble protocol sends the values of these commands to the device, so they must not change.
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
