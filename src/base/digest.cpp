#include "base/digest.h"

#include <mbedtls/aes.h>
#include <mbedtls/md.h>
#include <mbedtls/md5.h>
#include <mbedtls/sha1.h>

namespace base {
namespace {

const uint8_t* Bytes(std::string_view data) {
  return reinterpret_cast<const uint8_t*>(data.data());
}

AesBlock CryptBlock(std::span<const uint8_t> key, const AesBlock& block, int mode) {
  mbedtls_aes_context context;
  mbedtls_aes_init(&context);
  const auto setKey = mode == MBEDTLS_AES_ENCRYPT ? mbedtls_aes_setkey_enc : mbedtls_aes_setkey_dec;
  AesBlock result{};
  if (setKey(&context, key.data(), static_cast<unsigned>(key.size() * 8)) == 0)
    mbedtls_aes_crypt_ecb(&context, mode, block.data(), result.data());
  mbedtls_aes_free(&context);
  return result;
}

}  // namespace

std::array<uint8_t, 16> Md5(std::string_view data) {
  std::array<uint8_t, 16> digest;
  mbedtls_md5_ret(Bytes(data), data.size(), digest.data());
  return digest;
}

std::array<uint8_t, 20> Sha1(std::string_view data) {
  std::array<uint8_t, 20> digest;
  mbedtls_sha1_ret(Bytes(data), data.size(), digest.data());
  return digest;
}

std::array<uint8_t, 32> HmacSha256(std::string_view key, std::string_view data) {
  std::array<uint8_t, 32> digest;
  mbedtls_md_hmac(mbedtls_md_info_from_type(MBEDTLS_MD_SHA256), Bytes(key), key.size(), Bytes(data),
                  data.size(), digest.data());
  return digest;
}

std::string Md5Hex(std::string_view data) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text;
  for (const uint8_t byte : Md5(data)) {
    text += kDigits[byte >> 4];
    text += kDigits[byte & 15];
  }
  return text;
}

AesBlock AesEncrypt(std::span<const uint8_t> key, const AesBlock& block) {
  return CryptBlock(key, block, MBEDTLS_AES_ENCRYPT);
}

AesBlock AesDecrypt(std::span<const uint8_t> key, const AesBlock& block) {
  return CryptBlock(key, block, MBEDTLS_AES_DECRYPT);
}

}  // namespace base
