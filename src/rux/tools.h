// Small helper functions of the library. IRuxTools makes some of them available to applications.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/core/packet.h"

namespace rux {

IRuxTools* GetTools(Version version);

// Converts a path to UTF-8. Returns an empty string if "path" is null or isn't valid Unicode.
std::string PathToUtf8(const wchar_t* path);

// Returns the address as an IPv4 address, or an address that contains only zeros if "address" is
// null.
inline const sockaddr_in& AsIpv4(const sockaddr* address) {
  static constexpr sockaddr_in kNone{};
  return address ? *reinterpret_cast<const sockaddr_in*>(address) : kNone;
}

// Replaces all control characters with "?". Must be used for every string from a peer before it is
// logged. Otherwise the peer could forge log lines or control the terminal.
std::string ReplaceControlCharacters(std::string text);

inline std::string_view AsStringView(const unsigned char* data, int length) {
  return {reinterpret_cast<const char*>(data), static_cast<size_t>(std::max(length, 0))};
}

// Returns the MD5 digest as 32 lower-case hexadecimal digits.
std::string Md5Hex(std::string_view bytes);

}  // namespace rux
