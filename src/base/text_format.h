#pragma once

#include <cstdarg>
#include <string>
#include <string_view>

namespace base {

// What printf would write, as a string.
std::string Format(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string FormatList(const char* format, va_list arguments);

std::string LowerCase(std::string_view text);

}  // namespace base
