// The link library's log: "2026-03-07 14:05:09.042 | 1200:1201 | VURUD |  text".
#pragma once

#include "base/log.h"

namespace p2p_link {

extern base::Log linkLog;

}  // namespace p2p_link
