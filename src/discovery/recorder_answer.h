// Reads a recorder's answer to a search on the local network. The answer consists of fields with a
// key and a value: "KEIP10.0.0.5&IDAB12&PORT88&HTTP80&CH4&MODELX1" has the address 10.0.0.5 and the
// id AB12. Recorders may send it in lower case too.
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
