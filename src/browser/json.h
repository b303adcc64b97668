// Parses JSON strings into the values that a page would send.
#pragma once

#include <string>

#include "browser/var.h"

namespace browser {

// Returns an undefined value if the string isn't valid JSON. Numbers become an int if possible,
// otherwise a double. An array becomes a dictionary with the keys "0", "1" and so on.
pp::Var ParseJson(const std::string& text);

}  // namespace browser
