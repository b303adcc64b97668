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
  uint16_t audioSpecificConfig = 0;  // the AudioSpecificConfig, which video files store for players
  size_t headerSize = 0;             // bytes of the header alone
  size_t frameSize = 0;              // bytes of the frame, including the header
};

// Returns nullopt unless the data begins with a header and contains the complete frame.
std::optional<AdtsHeader> ReadAdtsHeader(std::span<const uint8_t> data);

// Returns the header of the first frame in the data. If there is no header, returns values for one
// frame with one channel and 8000 samples per second.
AdtsHeader ReadAdtsHeaderOrDefault(std::span<const uint8_t> data);

}  // namespace media
