// The log of the P2P link SDK's client side: "2026-03-07 14:05:09.042 | VLNKC  | message".
#pragma once

#include "base/log.h"

namespace p2p_link {

extern base::Log vlnkLog;

}  // namespace p2p_link
