// JSON texts as the values that a page makes of them.
#pragma once

#include <string>

#include "browser/var.h"

namespace browser {

// Undefined when the text isn't one JSON value. A whole number within 32 bits becomes an int, any
// other a double. An array becomes a dictionary with the keys "0", "1" and so on.
pp::Var ParseJson(const std::string& text);

}  // namespace browser
