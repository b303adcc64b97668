#include "base/json_text.h"

#include <cjson/cJSON.h>

#include <cstring>
#include <memory>

namespace base {
namespace {

bool IsDigit(const std::string& text, size_t at) {
  return at < text.size() && text[at] >= '0' && text[at] <= '9';
}

// Returns false for text that cJSON accepts although it isn't valid JSON: text with control
// characters, a byte order mark, or numbers such as "007" and "1.".
bool IsStrict(const std::string& json) {
  bool inString = false;
  bool inNumber = false;
  for (size_t i = 0; i < json.size(); ++i) {
    const auto c = static_cast<unsigned char>(json[i]);
    if (c == '"') inString = !inString;
    if (inString) {
      if (c < ' ') return false;
      if (c == '\\') ++i;
      continue;
    }
    const bool isBlank = c == ' ' || c == '\t' || c == '\n' || c == '\r';
    if ((c <= ' ' && !isBlank) || c > '~') return false;

    const bool wasInNumber = inNumber;
    inNumber = IsDigit(json, i) || c == '-' || (inNumber && std::strchr("+.eE", c));
    const size_t first = c == '-' ? i + 1 : i;
    if (inNumber && !wasInNumber && json[first] == '0' && IsDigit(json, first + 1)) return false;
    if (c == '.' && !(IsDigit(json, i - 1) && IsDigit(json, i + 1))) return false;
  }
  return true;
}

}  // namespace

std::string ToJsonString(const std::string& text) {
  const std::unique_ptr<cJSON, decltype(&cJSON_Delete)> item(
      cJSON_CreateStringReference(text.c_str()), cJSON_Delete);
  const std::unique_ptr<char, decltype(&cJSON_free)> printed(cJSON_PrintUnformatted(item.get()),
                                                             cJSON_free);
  return printed.get();
}

bool IsJson(const std::string& text) {
  cJSON* item = cJSON_ParseWithOpts(text.c_str(), nullptr, true);
  cJSON_Delete(item);
  return item != nullptr && IsStrict(text);
}

}  // namespace base
