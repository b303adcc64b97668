// A "verify token" is an encrypted string that contains a user name and a password. Pages can log
// in with a token instead of the password.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace base {

struct Login {
  std::string user;
  std::string password;
};

// Decrypts a token. Returns nullopt if the token is invalid, or if the user name or the password is
// too long.
//
// Tokens are made as follows: The user name and the password are URL-encoded. The text
// "...&user&password&..." is encrypted with AES-128 and Settings::tokenKey. The result is encoded
// as Base64.
std::optional<Login> VerifyDecode(std::string_view token, size_t maxFieldLength = 63);

}  // namespace base
