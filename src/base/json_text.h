// Helpers for code that assembles JSON from strings.
#pragma once

#include <string>

namespace base {

// Returns the text as a JSON string: with quotes around it and special characters escaped.
std::string ToJsonString(const std::string& text);

// Returns whether the text is one valid JSON value, without other text before or after it.
bool IsJson(const std::string& text);

}  // namespace base
