#pragma once

#include <cstdarg>
#include <string>
#include <string_view>

namespace base {

// These functions return the text that printf would write. Numbers always have a decimal point,
// because pages and devices expect it. The application's locale might use a comma.
std::string Format(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string FormatArguments(const char* format, va_list arguments);

// Returns the text, or an empty string if "text" is null. Use this for text that an application
// passes to an exported function.
inline std::string TextOrEmpty(const char* text) {
  return text ? text : "";
}

// Return the text in lower or upper case. Only ASCII letters are changed, in every locale.
std::string ToLowerCase(std::string_view text);
std::string UpperCase(std::string_view text);

}  // namespace base
