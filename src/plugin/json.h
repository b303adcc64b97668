// Texts from devices and networks inside the page's events.
#pragma once

#include <cjson/cJSON.h>

#include <string>

// The text as a JSON string, quotes included.
inline std::string JsonString(const std::string& text) {
  cJSON* item = cJSON_CreateString(text.c_str());
  char* printed = cJSON_PrintUnformatted(item);
  std::string json = printed;
  cJSON_free(printed);
  cJSON_Delete(item);
  return json;
}

// Whether the text is one valid JSON value.
inline bool IsJson(const std::string& text) {
  cJSON* item = cJSON_ParseWithOpts(text.c_str(), nullptr, true);
  cJSON_Delete(item);
  return item != nullptr;
}
