// Base64, the URL form encoding, quoted-printable text and UTF-8. The decoders take what devices and
// pages really send: they stop at the first character that doesn't fit instead of refusing the whole.
#pragma once

#include <string>
#include <string_view>

namespace base {

std::string BASE64_encode(std::string_view data);

// Blanks and line breaks between groups of four are skipped; decoding ends at the first "=" or any
// other character outside the alphabet.
std::string BASE64_decode(std::string_view text);

// Blank to "+", everything but letters, digits, "-", "." and "_" to "%XX".
std::string url_encode(std::string_view text);

// A "%" without two hexadecimal digits behind it stays as it is.
std::string url_decode(std::string_view text);

// Soft line breaks get no treatment of their own. An "=" with fewer than two characters behind it
// ends the text.
std::string QuotedPrintableDecode(std::string_view text);

// The text in valid UTF-8: bytes that are none are taken as Latin-1, all others stay.
std::string Utf8(std::string_view text);

}  // namespace base
