#include "p2p_link/json.h"

#include <cjson/cJSON.h>

#include <algorithm>
#include <cstdlib>

namespace p2p_link {
namespace {

// Searches for a member with this name in the object and in all objects inside it. If a member with
// this name is an object that contains the name again, returns the inner member.
const cJSON* FindAnywhere(const cJSON* object, std::string_view name) {
  const cJSON* member = nullptr;
  cJSON_ArrayForEach(member, object) {
    if (const cJSON* found = FindAnywhere(member, name)) return found;
    if (member->string && member->string == name) return member;
  }
  return nullptr;
}

}  // namespace

Json::Json(std::string_view text, Depth searchDepth)
    : root_(cJSON_ParseWithLength(text.data(), text.size()), cJSON_Delete), depth_(searchDepth) {}

const cJSON* Json::FindMember(std::string_view name) const {
  if (depth_ == kAnyDepth) return FindAnywhere(root_.get(), name);
  const cJSON* object = root_.get();
  for (size_t end = 0; object && end != name.npos;
       name.remove_prefix(end == name.npos ? 0 : end + 1)) {
    end = name.find('.');
    object = cJSON_GetObjectItemCaseSensitive(object, std::string(name.substr(0, end)).c_str());
  }
  return object;
}

std::string Json::GetText(std::string_view memberName) const {
  const char* text = cJSON_GetStringValue(FindMember(memberName));
  return text ? text : "";
}

std::optional<int64_t> Json::GetNumber(std::string_view memberName) const {
  const cJSON* found = FindMember(memberName);
  constexpr double kMaxNumber = 1e18;  // larger numbers might not fit into an int64_t
  if (cJSON_IsNumber(found)) {
    return static_cast<int64_t>(std::clamp(found->valuedouble, -kMaxNumber, kMaxNumber));
  }
  if (cJSON_IsString(found)) return std::atoll(cJSON_GetStringValue(found));
  return std::nullopt;
}

}  // namespace p2p_link
