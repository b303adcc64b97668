#include "base/json_text.h"

#include <cjson/cJSON.h>

#include <memory>

namespace base {
namespace {

// cJSON takes these, other readers don't.
bool HasControlCharacterInString(const std::string& json) {
  bool inString = false;
  for (size_t i = 0; i < json.size(); ++i) {
    if (json[i] == '"') inString = !inString;
    if (!inString) continue;
    if (json[i] == '\\') ++i;
    if (i < json.size() && static_cast<unsigned char>(json[i]) < ' ') return true;
  }
  return false;
}

}  // namespace

std::string JsonString(const std::string& text) {
  const std::unique_ptr<cJSON, decltype(&cJSON_Delete)> item(
      cJSON_CreateStringReference(text.c_str()), cJSON_Delete);
  const std::unique_ptr<char, decltype(&cJSON_free)> printed(cJSON_PrintUnformatted(item.get()),
                                                             cJSON_free);
  return printed.get();
}

bool IsJson(const std::string& text) {
  cJSON* item = cJSON_ParseWithOpts(text.c_str(), nullptr, true);
  cJSON_Delete(item);
  return item != nullptr && !HasControlCharacterInString(text);
}

}  // namespace base
