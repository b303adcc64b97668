// What hides messages on the wire. Both sides need the same key, which is a setting.
#pragma once

#include <span>

namespace uidl {

void Scramble(std::span<char> bytes);
void Unscramble(std::span<char> bytes);

}  // namespace uidl
