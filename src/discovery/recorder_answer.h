// What recorders answer to searches: "KEIP10.0.0.5&IDAB12&PORT88&HTTP80&CH4&MODELX1", in any case.
#pragma once

#include <string>
#include <string_view>

namespace discovery {

class RecorderAnswer {
 public:
  explicit RecorderAnswer(std::string_view text);

  // In upper case, whatever the device sent; "" when the key is missing.
  std::string Value(std::string_view key) const;
  unsigned long Number(std::string_view key) const;

 private:
  std::string text_;
};

}  // namespace discovery
