// Real sound for tests: a sine tone in the codecs that devices send, and a measure for the tone in
// decoded samples.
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
  int samplesPerPacket = 320;  // G.711 only; an AAC packet has 1024
};

struct SoundPacket {
  std::vector<uint8_t> data;  // G.711 samples, or one AAC frame with its ADTS header
  int64_t ms = 0;
};

// One channel at half the full level.
std::vector<SoundPacket> EncodeTone(const ToneOptions& options = {});

// The share of the samples' power that lies in a tone of this frequency: near 1 for a clean sine,
// near 0 for silence, noise or another tone.
double ToneShare(const int16_t* samples, size_t count, int sampleRate, int hertz);

}  // namespace test_support
