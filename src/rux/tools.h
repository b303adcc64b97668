// Small functions that applications share with the kit.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/core/packet.h"

namespace rux {

IRuxTools* Tools(Version version);

// The digest as 32 small hexadecimal digits.
std::string Md5Text(std::string_view bytes);

}  // namespace rux
