#include "base/json_text.h"

#include <cjson/cJSON.h>

#include <memory>

namespace base {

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
  return item != nullptr;
}

}  // namespace base
