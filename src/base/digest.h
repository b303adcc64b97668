// Hash functions and AES encryption, implemented with mbed TLS.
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

// Returns the MD5 digest as 32 upper-case hexadecimal digits.
std::string Md5Hex(std::string_view data);

using AesKey = std::array<uint8_t, 16>;
using AesBlock = std::array<uint8_t, 16>;

// Encrypt or decrypt one block of 16 bytes with AES. The key must have 16, 24 or 32 bytes. With any
// other key, the result contains only zeros.
AesBlock AesEncrypt(std::span<const uint8_t> key, const AesBlock& block);
AesBlock AesDecrypt(std::span<const uint8_t> key, const AesBlock& block);

}  // namespace base
