// Decodes verify tokens. A page can send such a token instead of a user name and a password.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace base {

struct Login {
  std::string user;
  std::string password;
};

// Returns the user name and the password from a token, or nullopt if the token is invalid or one of
// them has more than maxLength characters. A token contains the text "...&user&password&...", which
// was URL-encoded, then encrypted with AES-128 (Settings::tokenKey), then encoded in Base64.
std::optional<Login> VerifyDecode(std::string_view token, size_t maxLength = 63);

}  // namespace base
