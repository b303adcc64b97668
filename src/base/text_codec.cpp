#include "base/text_codec.h"

#include <mbedtls/base64.h>

#include <algorithm>
#include <cstdint>

namespace base {
namespace {

constexpr int kInvalid = -1;

int Base64Value(char c) {
  if (c >= 'A' && c <= 'Z') return c - 'A';
  if (c >= 'a' && c <= 'z') return c - 'a' + 26;
  if (c >= '0' && c <= '9') return c - '0' + 52;
  if (c == '+') return 62;
  if (c == '/') return 63;
  return kInvalid;
}

int HexValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  return kInvalid;
}

bool IsUnreserved(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '-' ||
         c == '.' || c == '_';
}

// Returns the size in bytes of the UTF-8 character at the start of the text, or 0 if the text
// doesn't start with a valid character.
size_t FirstCharacterSize(std::string_view text) {
  const auto byte = [&](size_t at) { return static_cast<uint8_t>(text[at]); };
  if (byte(0) < 0x80) return 1;
  const size_t size = byte(0) >= 0xF0 ? 4 : byte(0) >= 0xE0 ? 3 : 2;
  if (byte(0) < 0xC0 || byte(0) > 0xF4 || text.size() < size) return 0;
  uint32_t character = byte(0) & (0x7F >> size);
  for (size_t i = 1; i < size; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return 0;
    character = character << 6 | (byte(i) & 0x3F);
  }
  // The lowest characters that UTF-8 encodes with 2, 3 and 4 bytes. A lower character with this
  // many bytes is invalid.
  constexpr uint32_t kFirstOfSize[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool isSurrogate = character >= 0xD800 && character < 0xE000;
  return character >= kFirstOfSize[size] && character <= 0x10FFFF && !isSurrogate ? size : 0;
}

}  // namespace

std::string BASE64_encode(std::string_view data) {
  std::string text(4 * ((data.size() + 2) / 3) + 1, '\0');
  size_t length = 0;
  mbedtls_base64_encode(reinterpret_cast<uint8_t*>(text.data()), text.size(), &length,
                        reinterpret_cast<const uint8_t*>(data.data()), data.size());
  text.resize(length);
  return text;
}

std::string BASE64_decode(std::string_view text) {
  std::string data;
  size_t at = 0;
  const auto next = [&] { return at < text.size() ? Base64Value(text[at++]) : kInvalid; };
  while (at < text.size()) {
    if (static_cast<uint8_t>(text[at]) <= ' ') {
      ++at;
      continue;
    }
    const int a = next();
    const int b = next();
    if (a == kInvalid || b == kInvalid) break;
    data += static_cast<char>(a << 2 | b >> 4);
    const int c = next();
    if (c == kInvalid) break;
    data += static_cast<char>(b << 4 | c >> 2);
    const int d = next();
    if (d == kInvalid) break;
    data += static_cast<char>(c << 6 | d);
  }
  return data;
}

std::string url_encode(std::string_view text) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string encoded;
  for (const char c : text) {
    if (c == ' ') {
      encoded += '+';
    } else if (IsUnreserved(c)) {
      encoded += c;
    } else {
      const auto byte = static_cast<uint8_t>(c);
      encoded += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return encoded;
}

std::string url_decode(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '+') {
      decoded += ' ';
      continue;
    }
    if (text[i] == '%' && i + 2 < text.size()) {
      const int high = HexValue(text[i + 1]);
      const int low = HexValue(text[i + 2]);
      if (high != kInvalid && low != kInvalid) {
        decoded += static_cast<char>(high << 4 | low);
        i += 2;
        continue;
      }
    }
    decoded += text[i];
  }
  return decoded;
}

std::string QuotedPrintableDecode(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '=') {
      decoded += text[i];
      continue;
    }
    if (i + 2 >= text.size()) break;
    int value = 0;
    for (size_t digit = i + 1; digit <= i + 2 && HexValue(text[digit]) != kInvalid; ++digit) {
      value = value << 4 | HexValue(text[digit]);
    }
    decoded += static_cast<char>(value);
    i += 2;
  }
  return decoded;
}

std::string ToValidUtf8(std::string_view text) {
  std::string valid;
  while (!text.empty()) {
    const size_t size = FirstCharacterSize(text);
    if (size > 0) {
      valid += text.substr(0, size);
    } else {
      const auto latin = static_cast<uint8_t>(text[0]);
      valid += static_cast<char>(0xC0 | latin >> 6);
      valid += static_cast<char>(0x80 | (latin & 0x3F));
    }
    text.remove_prefix(std::max<size_t>(size, 1));
  }
  return valid;
}

}  // namespace base
