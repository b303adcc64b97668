#pragma once

#include <cstdarg>
#include <string>
#include <string_view>

namespace base {

// Return the text that printf would write. Numbers always have a decimal point, even if the
// application's locale uses a comma, because pages and devices expect that.
std::string Format(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string FormatArguments(const char* format, va_list arguments);

// Converts text from an application, which may pass null. Returns "" for null.
inline std::string TextOrEmpty(const char* text) {
  return text ? text : "";
}

// Return the text in lower or upper case. Only ASCII letters are changed, in every locale.
std::string LowerCase(std::string_view text);
std::string UpperCase(std::string_view text);

}  // namespace base
