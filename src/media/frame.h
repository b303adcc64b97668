// One frame of a device on its way through the media pipeline.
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
  uint64_t ms = 0;  // the device's time stamp
  uint32_t unixSeconds =
      0;  // since 1970, in a recording that the device plays back; 0 in live video

  // An access unit in Annex B, an AAC frame with its ADTS header, or G.711 samples. Decoders read a
  // little further: kPadding zero bytes follow.
  std::span<const uint8_t> data;
  static constexpr size_t kPadding = 64;

  bool IsVideo() const { return type != media::FrameType::kSound; }
};

namespace media {

// A frame as a device link delivers it, with the link's text for the codec ("H264", "h265", "AAC",
// "G711A" ...). Video of another name counts as H.264, sound as mu-law. Some links put a head in
// front of the sound: it isn't part of the frame's data.
MediaFrame MakeMediaFrame(std::span<const uint8_t> data, FrameType type, uint64_t ms,
                          uint32_t unixSeconds, std::string_view codecName);

}  // namespace media
