// Converts the report about an attempt to connect to a device into a record for the cloud log.
#pragma once

#include <string>

#include "p2p_link/cloud_log/cloud_log.h"
#include "p2p_link/link.h"

namespace p2p_link {

CloudLog::Record MakeConnectRecord(const std::string& uid, const ConnectReport& report,
                                   const iot_client_info_t& client);

}  // namespace p2p_link
