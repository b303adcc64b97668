// What hides messages on the wire. Both sides need the same key, which is a setting.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace uidl {

// From now on, in the whole process.
void SetKey(const std::array<uint8_t, 16>& key);

void Scramble(std::span<char> bytes);
void Unscramble(std::span<char> bytes);

}  // namespace uidl
