#include "base/verify_token.h"

#include <algorithm>

#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"

namespace base {
namespace {

// Reads the user name and the password from "...&user&password&...". Returns nullopt if an "&" is
// missing.
std::optional<Login> SplitLogin(const std::string& text) {
  const size_t user = text.find('&');
  const size_t password = user == text.npos ? user : text.find('&', user + 1);
  const size_t end = password == text.npos ? password : text.find('&', password + 1);
  if (end == text.npos) return std::nullopt;
  return Login{text.substr(user + 1, password - user - 1),
               text.substr(password + 1, end - password - 1)};
}

}  // namespace

std::optional<Login> VerifyDecode(std::string_view token, size_t maxFieldLength) {
  const AesKey key = settings().tokenKey;
  std::string cipherText = BASE64_decode(token);
  // Some tokens arrive without their last bytes. AES needs complete blocks, so add zeros instead.
  cipherText.resize((cipherText.size() + 15) / 16 * 16);

  std::string text;
  for (size_t at = 0; at < cipherText.size(); at += 16) {
    AesBlock block;
    std::copy_n(cipherText.begin() + at, block.size(), block.begin());
    const AesBlock plain = AesDecrypt(key, block);
    text.append(plain.begin(), plain.end());
  }
  text.resize(std::min(text.find('\0'), text.size()));

  // Split the text before decoding it, because the user name and the password can contain an
  // encoded "&". If the text can't be split, its separators are encoded, too. In this case, decode
  // the text before splitting it.
  std::optional<Login> login = SplitLogin(text);
  if (login) {
    login = Login{url_decode(login->user), url_decode(login->password)};
  } else {
    login = SplitLogin(url_decode(text));
  }
  if (!login || std::max(login->user.size(), login->password.size()) > maxFieldLength) {
    return std::nullopt;
  }
  return login;
}

}  // namespace base
