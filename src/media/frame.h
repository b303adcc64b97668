// A frame of video or sound from a device, in the form that the decoders and the recorder use.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "base/device_frame.h"
#include "media/codec.h"

namespace media {

using base::FrameType;

}  // namespace media

struct MediaFrame {
  media::FrameType type = media::FrameType::kVideo;
  media::Codec codec = media::Codec::kH264;
  uint64_t ms = 0;  // the device's timestamp in milliseconds
  // When the device recorded the frame, in seconds since 1970. 0 for live video.
  uint32_t unixSeconds = 0;

  // An H.264 or HEVC access unit in Annex B format, an AAC frame with its ADTS header, or G.711
  // samples. Decoders read a little beyond the end of the data, so kPadding zero bytes must follow
  // it.
  std::span<const uint8_t> data;
  static constexpr size_t kPadding = 64;

  bool IsVideo() const { return type != media::FrameType::kSound; }
};

namespace media {

// Makes a MediaFrame from a frame that a device has sent. "codecName" is the device's name for the
// codec, such as "H264" or "G711A". If the name is unknown, video is treated as H.264, and sound as
// G.711 mu-law.
MediaFrame MakeMediaFrame(std::span<const uint8_t> data, FrameType type, uint64_t timestampMs,
                          uint32_t unixSeconds, std::string_view codecName);

}  // namespace media
