// Digests and the block cipher, by mbed TLS.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace base {

std::array<uint8_t, 16> Md5(std::string_view data);
std::array<uint8_t, 20> Sha1(std::string_view data);

std::array<uint8_t, 32> HmacSha256(std::string_view key, std::string_view data);

// The MD5 digest as 32 upper-case hexadecimal digits.
std::string Md5Text(std::string_view data);

// AES-128, one 16-byte block a call. Modes of operation are the callers'.
using AesKey = std::array<uint8_t, 16>;
using AesBlock = std::array<uint8_t, 16>;
AesBlock AesEncrypt(const AesKey& key, const AesBlock& block);
AesBlock AesDecrypt(const AesKey& key, const AesBlock& block);

}  // namespace base
