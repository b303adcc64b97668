// The logs of the P2P link SDK.
#pragma once

#include "base/log.h"

namespace p2p_link {

extern base::Log vlnkLog;  // client side: "2026-03-07 14:05:09.042 | VLNKC  | message"
extern base::Log linkLog;  // link library: "2026-03-07 14:05:09.042 | 1200:1201 | VURUD |  text"

}  // namespace p2p_link
