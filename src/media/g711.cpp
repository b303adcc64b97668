#include "g711.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>

namespace {

// An 8-bit code consists of a sign bit, three bits for the segment and four bits for the step
// within the segment. A-law codes are stored with every other bit inverted, mu-law codes with all
// bits except the sign inverted.
constexpr int kSign = 0x80;
constexpr int kAlawMask = 0x55;
constexpr int kMulawMask = 0x7f;
constexpr int kMulawBias = 132;
constexpr int kMaxMagnitude = 0x7fff;

int GetSegment(int magnitude) {
  return std::bit_width(unsigned(magnitude) >> 8);
}

// Tables 3 and 4 of ITU-T Recommendation G.711, which convert between A-law and mu-law codes. The
// recommendation numbers the A-law codes from 1 and the mu-law codes from 0.
constexpr uint8_t kAlawOfMulaw[128] = {
    1,   1,   2,   2,   3,   3,   4,   4,   5,   5,   6,   6,   7,   7,   8,   8,    //
    9,   10,  11,  12,  13,  14,  15,  16,  17,  18,  19,  20,  21,  22,  23,  24,   //
    25,  27,  29,  31,  33,  34,  35,  36,  37,  38,  39,  40,  41,  42,  43,  44,   //
    46,  48,  49,  50,  51,  52,  53,  54,  55,  56,  57,  58,  59,  60,  61,  62,   //
    64,  65,  66,  67,  68,  69,  70,  71,  72,  73,  74,  75,  76,  77,  78,  79,   //
    81,  82,  83,  84,  85,  86,  87,  88,  89,  90,  91,  92,  93,  94,  95,  96,   //
    97,  98,  99,  100, 101, 102, 103, 104, 105, 106, 107, 108, 109, 110, 111, 112,  //
    113, 114, 115, 116, 117, 118, 119, 120, 121, 122, 123, 124, 125, 126, 127, 128,
};
constexpr uint8_t kMulawOfAlaw[128] = {
    1,   3,   5,   7,   9,   11,  13,  15,  16,  17,  18,  19,  20,  21,  22,  23,   //
    24,  25,  26,  27,  28,  29,  30,  31,  32,  32,  33,  33,  34,  34,  35,  35,   //
    36,  37,  38,  39,  40,  41,  42,  43,  44,  45,  46,  47,  48,  48,  49,  49,   //
    50,  51,  52,  53,  54,  55,  56,  57,  58,  59,  60,  61,  62,  63,  64,  64,   //
    65,  66,  67,  68,  69,  70,  71,  72,  73,  74,  75,  76,  77,  78,  79,  79,   //
    80,  81,  82,  83,  84,  85,  86,  87,  88,  89,  90,  91,  92,  93,  94,  95,   //
    96,  97,  98,  99,  100, 101, 102, 103, 104, 105, 106, 107, 108, 109, 110, 111,  //
    112, 113, 114, 115, 116, 117, 118, 119, 120, 121, 122, 123, 124, 125, 126, 127,
};

}  // namespace

unsigned char linear2alaw(int sample) {
  const int sign = sample >= 0 ? kSign : 0;
  const int magnitude = std::clamp(sample >= 0 ? sample : -8 - sample, 0, kMaxMagnitude);
  const int segment = GetSegment(magnitude);
  const int step = magnitude >> (segment == 0 ? 4 : segment + 3) & 15;
  return (sign | segment << 4 | step) ^ kAlawMask;
}

int alaw2linear(unsigned char code) {
  code ^= kAlawMask;
  const int segment = code >> 4 & 7;
  const int step = (code & 15) << 4;
  const int magnitude = segment == 0 ? step + 8 : (step + 264) << (segment - 1);
  return code & kSign ? magnitude : -magnitude;
}

unsigned char linear2ulaw(int sample) {
  const int sign = sample >= 0 ? kSign : 0;
  const int magnitude = std::abs(std::clamp(sample, -kMaxMagnitude, kMaxMagnitude)) + kMulawBias;
  const int clipped = std::min(magnitude, kMaxMagnitude);
  const int segment = GetSegment(clipped);
  const int step = clipped >> (segment + 3) & 15;
  return (sign | segment << 4 | step) ^ kMulawMask;
}

int ulaw2linear(unsigned char code) {
  code ^= kMulawMask;
  const int magnitude = (((code & 15) << 3) + kMulawBias) << (code >> 4 & 7);
  return code & kSign ? magnitude - kMulawBias : kMulawBias - magnitude;
}

unsigned char alaw2ulaw(unsigned char code) {
  const int number = (code ^ kAlawMask) & ~kSign;
  return (code & kSign) | (kMulawOfAlaw[number] ^ kMulawMask);
}

unsigned char ulaw2alaw(unsigned char code) {
  const int number = (code ^ kMulawMask) & ~kSign;
  return (code & kSign) | ((kAlawOfMulaw[number] - 1) ^ kAlawMask);
}

void batch_linear2alaw(unsigned char* out, const short* in, int count) {
  std::transform(in, in + std::max(count, 0), out, linear2alaw);
}

void batch_linear2ulaw(unsigned char* out, const short* in, int count) {
  std::transform(in, in + std::max(count, 0), out, linear2ulaw);
}

void batch_alaw2linear(short* out, const unsigned char* in, int count) {
  std::transform(in, in + std::max(count, 0), out, alaw2linear);
}

void batch_ulaw2linear(short* out, const unsigned char* in, int count) {
  std::transform(in, in + std::max(count, 0), out, ulaw2linear);
}
