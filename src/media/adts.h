// Reads the ADTS header, which precedes each frame of AAC sound.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace media {

struct AdtsHeader {
  int sampleRate = 0;
  int channels = 0;
  // The sound's format in two bytes, as MPEG-4 defines it. Video files store these bytes once, in
  // place of the ADTS headers.
  uint16_t audioSpecificConfig = 0;
  size_t headerSize = 0;  // in bytes
  size_t frameSize = 0;   // in bytes, including the header
};

// Returns the header at the beginning of the data. Returns nullopt if there is none, or if the data
// doesn't contain the complete frame.
std::optional<AdtsHeader> ReadAdtsHeader(std::span<const uint8_t> data);

// Returns the header at the beginning of the data. If there is none, treats the data as one frame
// with one channel and 8000 samples per second.
AdtsHeader ReadAdtsHeaderOrDefault(std::span<const uint8_t> data);

}  // namespace media
