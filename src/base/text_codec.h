// Encodes and decodes Base64, URL-encoded, quoted-printable and UTF-8 text. Devices and pages don't
// always send valid text. The decoders never fail; they decode as much as they can.
#pragma once

#include <string>
#include <string_view>

namespace base {

std::string BASE64_encode(std::string_view data);

// Skips spaces and line breaks between groups of four characters. Stops at the first "=" or other
// character that isn't in the Base64 alphabet, and returns the bytes up to there.
std::string BASE64_decode(std::string_view text);

// Encodes a space as "+", and everything else but letters, digits, "-", "." and "_" as "%XX".
std::string url_encode(std::string_view text);

// Decodes "+" and "%XX". A "%" that isn't followed by two hexadecimal digits stays unchanged.
std::string url_decode(std::string_view text);

// Decodes "=XX". Soft line breaks ("=" at the end of a line) aren't supported. Stops at an "=" that
// is followed by fewer than two characters.
std::string QuotedPrintableDecode(std::string_view text);

// Returns the text as valid UTF-8. Bytes that aren't valid UTF-8 are read as Latin-1 characters and
// converted; all others stay unchanged.
std::string ToValidUtf8(std::string_view text);

}  // namespace base
