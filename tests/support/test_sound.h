// Real sound for tests: encodes a sine tone with the codecs that devices use, and measures how much
// of the tone is left in decoded samples.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace test_support {

enum class SoundCodec { kAlaw, kMulaw, kAac };

struct ToneOptions {
  SoundCodec codec = SoundCodec::kAlaw;
  int hertz = 440;
  int sampleRate = 8000;
  int packets = 25;
  int samplesPerPacket = 320;  // for G.711 only; AAC packets always have 1024
};

struct SoundPacket {
  std::vector<uint8_t> data;  // G.711 samples, or one AAC frame with its ADTS header
  int64_t ms = 0;
};

// Encodes a sine tone with one channel, at half the maximum volume.
std::vector<SoundPacket> EncodeTone(const ToneOptions& options = {});

// Returns how much of the samples' power belongs to a tone of this frequency: almost 1 for a clean
// sine tone, almost 0 for silence, noise or another tone.
double ToneShare(const int16_t* samples, size_t count, int sampleRate, int hertz);

}  // namespace test_support
