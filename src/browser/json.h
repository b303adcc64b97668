// Parses JSON strings into the values that a page would send.
#pragma once

#include <string>

#include "browser/var.h"

namespace browser {

// Returns an undefined value if the text isn't valid JSON. A whole number that fits into 32 bits
// becomes an int, any other number a double. An array becomes a dictionary with the keys "0", "1"
// and so on.
pp::Var ParseJson(const std::string& text);

}  // namespace browser
