// What the cloud log is told about a connect, successful or not.
#pragma once

#include <string>

#include "p2p_link/cloud_log/cloud_log.h"
#include "p2p_link/link.h"

namespace p2p_link {

CloudLog::Record MakeConnectRecord(const std::string& uid, const ConnectReport& report,
                                   const iot_client_info_t& client);

}  // namespace p2p_link
