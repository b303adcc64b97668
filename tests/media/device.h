// Frames on their way from a device to those who use them.
#pragma once

#include <span>

#include "media/frame_buffer.h"
#include "test_support/test_sound.h"
#include "test_support/test_video.h"

class Device {
 public:
  Device() { buffer_.Reset(); }  // reading begins with the first frame, whatever its type

  // The frame as a reader of the connection's buffer gets it, good until the next call.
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
  // Another stream begins.
  void StartNewStream() { buffer_.Reset(); }
  MediaBuffer::Reader& reader() { return reader_; }

 private:
  MediaBuffer buffer_{10'240'000};
  MediaBuffer::Reader reader_{buffer_};
};
