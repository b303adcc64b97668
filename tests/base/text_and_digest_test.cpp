/*
 * Checks digests, AES, text codecs and login tokens against known results. The digest, AES and
 * Base64 tests compare with published vectors, while the codec tests concentrate on malformed
 * input and where decoding stops. The token tests build their own encrypted tokens with a key that
 * the fixture puts into the global settings, which VerifyDecode must share.
 */
#include <gtest/gtest.h>

#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "base/verify_token.h"

namespace base {
namespace {

template <size_t N>
std::string Hex(const std::array<uint8_t, N>& bytes) {
  std::string text;
  char digits[3];
  for (const uint8_t byte : bytes) {
    // The buffer holds two digits and the terminating zero. The digits are lower case, unlike
    // those of Md5Hex.
    snprintf(digits, sizeof digits, "%02x", byte);
    text += digits;
  }
  return text;
}

TEST(Digest, MatchesThePublishedTestVectors) {
  EXPECT_EQ(Hex(Md5("")), "d41d8cd98f00b204e9800998ecf8427e");  // RFC 1321
  EXPECT_EQ(Md5Hex("message digest"), "F96B697D7CB7938D525A2F31AAF161D0");
  EXPECT_EQ(Hex(Sha1("abc")), "a9993e364706816aba3e25717850c26c9cd0d89d");  // FIPS 180
  EXPECT_EQ(Hex(HmacSha256("Jefe", "what do ya want for nothing?")),        // RFC 4231
            "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
}

TEST(Aes, MatchesThePublishedTestVectors) {  // FIPS-197, appendix C
  AesBlock plain;
  // The block is 00 11 22 up to ff, and each key below is 00 01 02 and so on up to its size.
  for (int i = 0; i < 16; ++i) plain[i] = i * 0x11;
  for (const auto& [keySize, expected] : {std::pair(16, "69c4e0d86a7b0430d8cdb78070b4c55a"),
                                          {24, "dda97ca4864cdfe06eaf70a0ec0d7191"},
                                          {32, "8ea2b7ca516745bfeafc49904b496089"}}) {
    std::vector<uint8_t> key(keySize);
    for (int i = 0; i < keySize; ++i) key[i] = i;
    const AesBlock cipher = AesEncrypt(key, plain);
    EXPECT_EQ(Hex(cipher), expected);
    EXPECT_EQ(AesDecrypt(key, cipher), plain);
  }
}

TEST(Utf8, KeepsValidTextAndReadsTheRestAsLatin1) {
  // The last four bytes encode U+10FFFF, the highest code point, so this is the upper limit of
  // what must stay unchanged.
  const std::string valid = "Tür, 門, \xF4\x8F\xBF\xBF";
  EXPECT_EQ(ToValidUtf8(valid), valid);
  const std::pair<const char*, const char*> cases[] = {
      {"T\xFCr", "Tür"},
      {"\xC3", "Ã"},                                       // incomplete character
      {"\xC0\xAF", "À¯"},                                  // encoded with more bytes than necessary
      {"\xED\xA0\x80", "í\xC2\xA0\xC2\x80"},               // half of a UTF-16 surrogate pair
      {"\xF4\x90\x80\x80", "ô\xC2\x90\xC2\x80\xC2\x80"}};  // above the highest Unicode character
  for (const auto& [text, utf8] : cases) EXPECT_EQ(ToValidUtf8(text), utf8);
}

TEST(Base64, MatchesThePublishedTestVectors) {  // RFC 4648
  const std::pair<const char*, const char*> cases[] = {{"", ""},
                                                       {"f", "Zg=="},
                                                       {"fo", "Zm8="},
                                                       {"foo", "Zm9v"},
                                                       {"foob", "Zm9vYg=="},
                                                       {"fooba", "Zm9vYmE="},
                                                       {"foobar", "Zm9vYmFy"}};
  for (const auto& [data, text] : cases) {
    EXPECT_EQ(BASE64_encode(data), text);
    EXPECT_EQ(BASE64_decode(text), data);
  }
}

TEST(Base64, DecodesUpToTheFirstInvalidCharacter) {
  // A line break is skipped, but a space ends the text. "YW" before the space carries 12 bits,
  // which is enough for the one byte "a".
  EXPECT_EQ(BASE64_decode("YWJj\nZGVm"), "abcdef");
  EXPECT_EQ(BASE64_decode("YW Jj"), "a");
  // Padding also ends the text, so the second group "QUJD" is ignored. A single character carries
  // just 6 bits and yields nothing.
  EXPECT_EQ(BASE64_decode("QUI=QUJD"), "AB");
  EXPECT_EQ(BASE64_decode("Y"), "");
}

TEST(UrlCodec, EncodesAndDecodesUrlText) {
  EXPECT_EQ(url_encode("a b&c~"), "a+b%26c%7E");
  // An escape without two hexadecimal digits stays as it is. The quoted-printable decoder below
  // instead drops the incomplete "=4".
  EXPECT_EQ(url_decode("%7e%7E+%2"), "~~ %2");
  EXPECT_EQ(url_decode("%zz%41"), "%zzA");
  EXPECT_EQ(QuotedPrintableDecode("a=3Db=4"), "a=b");
}

// Installs the key 200 to 215 for each test and puts default settings back afterwards, because the
// settings are global and would otherwise leak into other tests.
class VerifyToken : public testing::Test {
 protected:
  void SetUp() override {
    Settings newSettings;
    for (int i = 0; i < 16; ++i) newSettings.tokenKey[i] = 200 + i;
    SetSettings(newSettings);
  }
  void TearDown() override { SetSettings({}); }

  // Encrypts each 16-byte block on its own and encodes the result as Base64. The padding is 1 to
  // 16 zero bytes, so there is at least one: 15 characters become 16 bytes, and 16 become 32.
  static std::string MakeToken(std::string text) {
    text.resize(text.size() / 16 * 16 + 16);
    std::string cipherText;
    for (size_t at = 0; at < text.size(); at += 16) {
      AesBlock block;
      std::copy_n(text.begin() + at, 16, block.begin());
      const AesBlock cipher = AesEncrypt(settings().tokenKey, block);
      cipherText.append(cipher.begin(), cipher.end());
    }
    return BASE64_encode(cipherText);
  }
};

TEST_F(VerifyToken, ReturnsUserAndPassword) {
  // The fields are split at "&" and then decoded, so "%2B" becomes a plus sign and "+" a space.
  // Fields after the password are ignored.
  const auto login = VerifyDecode(MakeToken("1700000000&ad%2Bmin&p%22w+d&x&y"));
  ASSERT_TRUE(login);
  EXPECT_EQ(login->user, "ad+min");
  EXPECT_EQ(login->password, "p\"w d");
  EXPECT_EQ(VerifyDecode(MakeToken("0&&pw&"))->user, "");
  EXPECT_EQ(VerifyDecode(MakeToken("0&user&a%26b&"))->password, "a&b");
  // Here the separators themselves are encoded, and the token must still be understood.
  EXPECT_EQ(VerifyDecode(MakeToken("0%26user%26pw%26"))->password, "pw");
}

TEST_F(VerifyToken, RejectsInvalidTokens) {
  EXPECT_FALSE(VerifyDecode(""));
  EXPECT_FALSE(VerifyDecode("not a token"));
  // The "&" after the password is required. The next token fails because of its 64-character user
  // name.
  EXPECT_FALSE(VerifyDecode(MakeToken("0&user&password")));
  EXPECT_FALSE(VerifyDecode(MakeToken("0&" + std::string(64, 'u') + "&password&")));
}

}  // namespace
}  // namespace base
