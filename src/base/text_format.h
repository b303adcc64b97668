#pragma once

#include <cstdarg>
#include <string>
#include <string_view>

namespace base {

// What printf would write, as a string. Numbers have a point whatever the application's locale says:
// pages and devices read them.
std::string Format(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string FormatList(const char* format, va_list arguments);

// What an application hands over, which may be null.
inline std::string Text(const char* text) {
  return text ? text : "";
}

// Of ASCII letters only, in every locale.
std::string LowerCase(std::string_view text);
std::string UpperCase(std::string_view text);

}  // namespace base
