// Reads a recorder's answer to a search on the local network. The answer consists of fields, and
// each field is a key followed by its value. For example, "KEIP10.0.0.5&IDAB12&PORT88&CH4&MODELX1"
// has the key "KEIP" with the value "10.0.0.5", and the key "ID" with the value "AB12". Some
// recorders send the answer in lower case.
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
