// Reads JSON objects that servers and peers have sent.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct cJSON;

namespace p2p_link {

class Json {
 public:
  // Where to search for members: only in the outermost object, or also in the objects inside it. If
  // kAnyDepth finds several members with the same name, it uses the first one.
  enum Depth { kTopLevel, kAnyDepth };

  // Parses the string, and ignores anything after the JSON object. If the string isn't JSON, the
  // result is an empty object.
  explicit Json(std::string_view text, Depth searchDepth = kTopLevel);
  explicit operator bool() const { return root_ != nullptr; }  // whether the string was JSON

  bool HasMember(std::string_view name) const { return FindMember(name) != nullptr; }
  // Returns the value of a string member, or "" if there is no string with this name. With
  // kTopLevel, the name "echo.port" finds the member "port" of the object "echo".
  std::string GetText(std::string_view memberName) const;
  // Returns the value of a number member. The number can also be in quotes. Returns nullopt if the
  // member is missing or is neither a number nor a string.
  std::optional<int64_t> GetNumber(std::string_view memberName) const;

 private:
  const cJSON* FindMember(std::string_view name) const;

  std::shared_ptr<cJSON> root_;
  Depth depth_;
};

}  // namespace p2p_link
