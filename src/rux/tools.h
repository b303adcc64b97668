// Small functions that applications share with the kit.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/core/packet.h"

namespace rux {

IRuxTools* Tools(Version version);

// A path as files are opened by it, in UTF-8; empty for what is no text.
std::string NarrowPath(const wchar_t* path);

// All zeros for null.
inline const sockaddr_in& Ipv4(const sockaddr* address) {
  static constexpr sockaddr_in kNone{};
  return address ? *reinterpret_cast<const sockaddr_in*>(address) : kNone;
}

// For the log, what others have chosen: control characters, also those of UTF-8, become "?".
std::string Printable(std::string text);

inline std::string_view Text(const unsigned char* data, int length) {
  return {reinterpret_cast<const char*>(data), static_cast<size_t>(std::max(length, 0))};
}

// The digest as 32 small hexadecimal digits.
std::string Md5Text(std::string_view bytes);

}  // namespace rux
