// A JSON object from outside.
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
  // Where members may lie. Of several at any depth the first one counts, and what lies in a member
  // comes before it.
  enum Depth { kOwnMembers, kAnyDepth };

  // What follows the object is ignored. Text that is no JSON gives an empty object.
  explicit Json(std::string_view text, Depth depth = kOwnMembers);
  explicit operator bool() const { return root_ != nullptr; }  // whether it was JSON

  bool Has(std::string_view name) const { return Find(name) != nullptr; }
  // Names with a dot reach into objects: "echo.port".
  std::string Text(std::string_view name) const;  // "" when it is missing or no text
  // Of a number or a text that is one.
  std::optional<int64_t> Number(std::string_view name) const;

 private:
  const cJSON* Find(std::string_view name) const;

  std::shared_ptr<cJSON> root_;
  Depth depth_;
};

}  // namespace p2p_link
