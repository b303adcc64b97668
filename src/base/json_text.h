// Texts for JSON that is put together by hand.
#pragma once

#include <string>

namespace base {

// The text as a JSON string, quotes included.
std::string JsonString(const std::string& text);

// Whether the text is one valid JSON value.
bool IsJson(const std::string& text);

}  // namespace base
