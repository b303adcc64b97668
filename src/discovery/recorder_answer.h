// Reads a recorder's answer to a search on the local network, for example
// "KEIP10.0.0.5&IDAB12&PORT88&CH4&MODELX1". Each field is a key followed by its value, such as
// "PORT" and "88". Some recorders send the answer in lower case.
#pragma once

#include <string>
#include <string_view>

namespace discovery {

class RecorderAnswer {
 public:
  explicit RecorderAnswer(std::string_view text);

  // Returns the value in upper case, or "" if the key is missing.
  std::string GetValue(std::string_view key) const;
  // Returns the value as a number, or 0 if the key is missing.
  unsigned long GetNumber(std::string_view key) const;

 private:
  std::string text_;
};

}  // namespace discovery
