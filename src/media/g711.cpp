#include "media/g711.h"

#include <algorithm>
#include <bit>

namespace media {
namespace {

// A code word is a sign, three bits for the segment and four for the step in it. Each segment
// covers twice the range of the one before.
constexpr int kSign = 0x80;
constexpr int kMulawBias = 132;

int SegmentOf(int magnitude) {
  return std::bit_width(unsigned(magnitude) >> 8);
}

}  // namespace

uint8_t linear2alaw(int16_t sample) {
  const int sign = sample >= 0 ? kSign : 0;
  const int magnitude = sample >= 0 ? sample : std::max(-sample - 8, 0);
  const int segment = SegmentOf(magnitude);
  const int step = magnitude >> (segment == 0 ? 4 : segment + 3) & 15;
  return (sign | segment << 4 | step) ^ 0x55;
}

int16_t alaw2linear(uint8_t code) {
  code ^= 0x55;
  const int segment = code >> 4 & 7;
  const int step = (code & 15) << 4;
  const int magnitude = segment == 0 ? step + 8 : (step + 264) << (segment - 1);
  return code & kSign ? magnitude : -magnitude;
}

uint8_t linear2ulaw(int16_t sample) {
  const int sign = sample >= 0 ? kSign : 0;
  const int magnitude = std::min(std::abs(int{sample}) + kMulawBias, 0x7fff);
  const int segment = SegmentOf(magnitude);
  const int step = magnitude >> (segment + 3) & 15;
  return (sign | segment << 4 | step) ^ 0x7f;
}

int16_t ulaw2linear(uint8_t code) {
  code ^= 0x7f;
  const int magnitude = (((code & 15) << 3) + kMulawBias) << (code >> 4 & 7);
  return code & kSign ? magnitude - kMulawBias : kMulawBias - magnitude;
}

void ExpandG711(const MediaFrame& frame, std::vector<int16_t>& samples) {
  samples.resize(frame.data.size());
  std::ranges::transform(frame.data, samples.begin(),
                         frame.codec == Codec::kAlaw ? alaw2linear : ulaw2linear);
}

}  // namespace media
