// Scrambles messages, so that they can't be read directly on the network. Both sides need the same
// key, which comes from the settings.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace uidl {

// Sets the key for all messages of this process.
void SetScramblerKey(const std::array<uint8_t, 16>& key);

void Scramble(std::span<char> bytes);
void Unscramble(std::span<char> bytes);

}  // namespace uidl
