#include "discovery/recorder_answer.h"

#include <cstdlib>

#include "base/text_format.h"

namespace discovery {

RecorderAnswer::RecorderAnswer(std::string_view text) : text_("&" + base::UpperCase(text)) {}

// First searches for the key at the beginning of a field, because values can contain the same
// letters. If this fails, searches everywhere, because some devices send other text before the key.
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
