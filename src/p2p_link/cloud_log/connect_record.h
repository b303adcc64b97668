// What the cloud log is told about a connect, successful or not.
#pragma once

#include <string>

#include "p2p_link/cloud_log/cloud_log.h"
#include "p2p_link/link.h"

namespace p2p_link {

// The kind is empty when there is no link; the time is that of the whole connect.
CloudLog::Record MakeConnectRecord(const std::string& uid, int result, const std::string& kind,
                                   base::milliseconds time, const ConnectReport& report);

}  // namespace p2p_link
