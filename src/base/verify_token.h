// The token that a page can hand over instead of a user name and a password.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace base {

struct Login {
  std::string user;
  std::string password;
};

// Base64 over AES-128 blocks over URL-encoded "…&user&password&…". The key is a setting.
// Names and passwords that are longer are refused.
std::optional<Login> VerifyDecode(std::string_view token, size_t longest = 63);

}  // namespace base
