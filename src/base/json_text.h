// Helpers for code that writes JSON as plain text.
#pragma once

#include <string>

namespace base {

// Returns the text as a JSON string: with quotes around it and special characters escaped.
std::string JsonString(const std::string& text);

// Returns whether the text is exactly one valid JSON value.
bool IsJson(const std::string& text);

}  // namespace base
