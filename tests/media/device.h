// A simulated device: passes frames through a MediaBuffer, as a connection does, and returns them
// in the form that decoders and recorders get.
#pragma once

#include <span>

#include "media/frame_buffer.h"
#include "test_support/test_sound.h"
#include "test_support/test_video.h"

class Device {
 public:
  // After a reset, the reader begins with the first frame, even if that isn't a key frame.
  Device() { buffer_.DiscardAllFrames(); }

  // Writes a frame to the buffer and returns what the buffer's reader gets. The frame is valid
  // until the next call.
  MediaFrame SendFrame(std::span<const uint8_t> data, media::FrameType type, uint64_t ms,
                       const char* codec) {
    buffer_.Write(media::MakeMediaFrame(data, type, ms, 0, codec));
    return reader_.Read(base::Clock::now()).value();
  }
  MediaFrame SendFrame(const test_support::AccessUnit& unit, const char* codec) {
    using media::FrameType;
    return SendFrame(unit.data, unit.key ? FrameType::kKeyFrame : FrameType::kVideo, unit.ms,
                     codec);
  }
  // Must be called before the first frame of another stream.
  void StartNewStream() { buffer_.DiscardAllFrames(); }
  MediaBuffer::Reader& reader() { return reader_; }

 private:
  MediaBuffer buffer_{10'240'000};
  MediaBuffer::Reader reader_{buffer_};
};
