// ITU-T G.711: 16-bit samples in 8 bits.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "media/frame.h"

namespace media {

uint8_t linear2alaw(int16_t sample);
int16_t alaw2linear(uint8_t code);
uint8_t linear2ulaw(int16_t sample);
int16_t ulaw2linear(uint8_t code);

// Replaces the samples by those of a frame, which is in kAlaw or kMulaw.
void ExpandG711(const MediaFrame& frame, std::vector<int16_t>& samples);

}  // namespace media
