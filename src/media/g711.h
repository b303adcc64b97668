// ITU-T G.711: 16-bit samples in 8 bits.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace media {

uint8_t linear2alaw(int sample);
int16_t alaw2linear(uint8_t code);
uint8_t linear2ulaw(int sample);
int16_t ulaw2linear(uint8_t code);

// The output holds at least as many samples as the input.
void batch_alaw2linear(std::span<int16_t> out, std::span<const uint8_t> in);
void batch_ulaw2linear(std::span<int16_t> out, std::span<const uint8_t> in);

}  // namespace media
