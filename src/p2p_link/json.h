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
  // Where members are searched: only in the object itself, or also in the objects inside it. If
  // kAnyDepth finds several members with the same name, the first one is used. The members of an
  // inner object are checked before the inner object itself.
  enum Depth { kTopLevel, kAnyDepth };

  // Parses the text. Anything after the object is ignored. If the text isn't JSON, the result is an
  // empty object.
  explicit Json(std::string_view text, Depth depth = kTopLevel);
  explicit operator bool() const { return root_ != nullptr; }  // whether the text was JSON

  bool HasMember(std::string_view name) const { return FindMember(name) != nullptr; }
  // Returns a member's text, or "" if the member is missing or isn't a text. The name "echo.port"
  // stands for the member "port" of the object "echo", except with kAnyDepth.
  std::string GetText(std::string_view name) const;
  // Returns a member's number, which can also be written as a text.
  std::optional<int64_t> GetNumber(std::string_view name) const;

 private:
  const cJSON* FindMember(std::string_view name) const;

  std::shared_ptr<cJSON> root_;
  Depth depth_;
};

}  // namespace p2p_link
