// Encodes and decodes Base64, URL-encoded, quoted-printable and UTF-8 text. Devices and pages
// sometimes send invalid text. Therefore the decoders never fail: they decode as much as they can.
#pragma once

#include <string>
#include <string_view>

namespace base {

std::string BASE64_encode(std::string_view data);

// Decodes the text up to the first character that isn't a Base64 digit, for example "=". Skips
// spaces and line breaks, but only between groups of four digits.
std::string BASE64_decode(std::string_view text);

// Encodes each space as "+". Encodes all other characters as "%XX", except ASCII letters, digits,
// "-", "." and "_", which stay unchanged.
std::string url_encode(std::string_view text);

// Decodes "+" and "%XX". A "%" that isn't followed by two hexadecimal digits stays unchanged.
std::string url_decode(std::string_view text);

// Decodes "=XX". Doesn't support soft line breaks ("=" at the end of a line). If the text ends with
// an incomplete "=XX", ignores it.
std::string QuotedPrintableDecode(std::string_view text);

// Returns the text as valid UTF-8. Bytes that aren't valid UTF-8 are taken for Latin-1 characters
// and converted to UTF-8.
std::string ToValidUtf8(std::string_view text);

}  // namespace base
