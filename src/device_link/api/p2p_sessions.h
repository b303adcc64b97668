// The connections that the callers of ke_p2p functions know, from creation to closing.
#pragma once

#include <memory>
#include <vector>

#include "device_link/api/p2p_session.h"

namespace device_link {

// Null for any other number, and before ke_p2p_init: then the log tells what has failed.
std::shared_ptr<P2PSession> FindSession(P2PHandle handle, const char* function);
std::shared_ptr<P2PSession> FindSessionOf(const VCON_HANDLE* vcon);
std::vector<std::shared_ptr<P2PSession>> Sessions();

}  // namespace device_link
