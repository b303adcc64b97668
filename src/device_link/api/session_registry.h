// Finds the connections that applications have created with the functions of ke_p2p.h and haven't
// closed yet.
#pragma once

#include <memory>
#include <vector>

#include "device_link/api/p2p_session.h"

namespace device_link {

// Returns the connection with this handle. Returns null and writes to the log if there is none, or
// if ke_p2p_init hasn't been called. The log entry names the calling function.
std::shared_ptr<P2PSession> FindSession(P2PHandle handle, const char* callingFunction);
std::shared_ptr<P2PSession> FindSessionOfVcon(const VCON_HANDLE* vcon);
std::vector<std::shared_ptr<P2PSession>> GetAllSessions();

}  // namespace device_link
