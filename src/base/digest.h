// Digests and the block cipher, by mbed TLS.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace base {

std::array<uint8_t, 16> Md5(std::string_view data);
std::array<uint8_t, 20> Sha1(std::string_view data);

std::array<uint8_t, 32> HmacSha256(std::string_view key, std::string_view data);

// The MD5 digest as 32 upper-case hexadecimal digits.
std::string Md5Text(std::string_view data);

// AES, one 16-byte block a call, with a key of 16, 24 or 32 bytes; any other gives zeros. Modes of
// operation are the callers'.
using AesKey = std::array<uint8_t, 16>;
using AesBlock = std::array<uint8_t, 16>;
AesBlock AesEncrypt(std::span<const uint8_t> key, const AesBlock& block);
AesBlock AesDecrypt(std::span<const uint8_t> key, const AesBlock& block);

}  // namespace base
