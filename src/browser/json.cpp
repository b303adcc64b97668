/*
 * Lets cJSON parse the text into a tree, copies the tree recursively into pp::Var values and frees
 * it.
 */
#include "browser/json.h"

#include <cjson/cJSON.h>

#include <cmath>
#include <limits>
#include <memory>

namespace browser {
namespace {

pp::Var NumberVar(double number) {
  using Limits = std::numeric_limits<int32_t>;
  // 3.0 becomes the int 3, while 1.5 and 3000000000 stay doubles. The range is checked first
  // because casting a number outside it is undefined.
  const bool fits = number >= Limits::min() && number <= Limits::max();
  if (fits && number == std::trunc(number)) return static_cast<int32_t>(number);
  return number;
}

pp::Var ToVar(const cJSON* item) {
  if (cJSON_IsBool(item)) return bool{cJSON_IsTrue(item) != 0};
  if (cJSON_IsNumber(item)) return NumberVar(item->valuedouble);
  if (cJSON_IsString(item)) return item->valuestring;
  if (!cJSON_IsObject(item) && !cJSON_IsArray(item)) return {};
  std::map<std::string, pp::Var> entries;
  const cJSON* entry = nullptr;
  cJSON_ArrayForEach(entry, item) {
    entries.insert_or_assign(entry->string ? entry->string : std::to_string(entries.size()),
                             ToVar(entry));
  }
  return pp::VarDictionary(std::move(entries));
}

}  // namespace

pp::Var ParseJson(const std::string& text) {
  // The last argument makes cJSON refuse further text after the value, such as {} x. The tree is
  // then null, which ToVar turns into an undefined value.
  const std::unique_ptr<cJSON, decltype(&cJSON_Delete)> json(
      cJSON_ParseWithOpts(text.c_str(), nullptr, true), cJSON_Delete);
  return ToVar(json.get());
}

}  // namespace browser
