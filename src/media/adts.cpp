#include "media/adts.h"

#include <iterator>

namespace media {

constexpr int kSampleRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                22050, 16000, 12000, 11025, 8000,  7350};

// An ADTS header consists of these fields. Read the table column by column:
//  12 bits  ones            4 bits  sample rate      4 bits  flags
//   1 bit   version         1 bit   private         13 bits  frame size
//   2 bits  zero            3 bits  channels        11 bits  buffer fullness
//   1 bit   no checksum                              2 bits  AAC frames - 1
//   2 bits  object type - 1
std::optional<AdtsHeader> ReadAdtsHeader(std::span<const uint8_t> data) {
  if (data.size() < 7 || data[0] != 0xff || (data[1] & 0xf6) != 0xf0) return std::nullopt;
  const int objectType = (data[2] >> 6) + 1;
  const size_t rate = data[2] >> 2 & 15;
  const int channels = (data[2] & 1) << 2 | data[3] >> 6;
  const size_t size = data[1] & 1 ? 7 : 9;
  const size_t frameSize = (data[3] & 3) << 11 | data[4] << 3 | data[5] >> 5;
  if (rate >= std::size(kSampleRates) || channels == 0) return std::nullopt;
  if (frameSize <= size || frameSize > data.size()) return std::nullopt;
  return AdtsHeader{
      .sampleRate = kSampleRates[rate],
      .channels = channels,
      .audioSpecificConfig = static_cast<uint16_t>(objectType << 11 | rate << 7 | channels << 3),
      .headerSize = size,
      .frameSize = frameSize,
  };
}

AdtsHeader ReadAdtsHeaderOrDefault(std::span<const uint8_t> data) {
  const AdtsHeader plain{.sampleRate = 8000,
                         .channels = 1,
                         .audioSpecificConfig = 0x1588,
                         .headerSize = 0,
                         .frameSize = data.size()};
  return ReadAdtsHeader(data).value_or(plain);
}

}  // namespace media
