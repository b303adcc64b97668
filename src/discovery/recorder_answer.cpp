#include "discovery/recorder_answer.h"

#include <cstdlib>

#include "base/text_format.h"

namespace discovery {

RecorderAnswer::RecorderAnswer(std::string_view text) : text_("&" + base::UpperCase(text)) {}

// First looks for a field that begins with the key, because an id can contain the letters of a key.
// But some devices send other text before the key. Therefore, if no field begins with it, the key
// is searched everywhere.
std::string RecorderAnswer::GetValue(std::string_view key) const {
  const size_t field = text_.find('&' + std::string(key));
  const size_t at = field == text_.npos ? text_.find(key) : field + 1;
  if (at == text_.npos) return {};
  const size_t begin = at + key.size();
  return text_.substr(begin, text_.find('&', begin) - begin);
}

unsigned long RecorderAnswer::GetNumber(std::string_view key) const {
  return std::strtoul(GetValue(key).c_str(), nullptr, 10);
}

}  // namespace discovery
