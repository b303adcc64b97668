// The header in front of each AAC frame.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace media {

struct AdtsHeader {
  int sampleRate = 0;
  int channels = 0;
  uint16_t audioSpecificConfig = 0;  // what players of a file need to know: the AudioSpecificConfig
  size_t headerSize = 0;             // of the header
  size_t frameSize = 0;              // with the header
};

// Nothing if the data doesn't begin with a header and its whole frame.
std::optional<AdtsHeader> ReadAdtsHeader(std::span<const uint8_t> data);

// What the first frame of the data is. Without a header it is one channel at 8000 samples a second.
AdtsHeader ReadAdtsHeaderOrDefault(std::span<const uint8_t> data);

}  // namespace media
