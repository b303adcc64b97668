#include "device_link/protocol/soup_tcp.h"

#include "base/log.h"

namespace device_link {

int ProtocolSoupOverTcp::ConnectToServer(const std::string& ip, uint16_t port,
                                         const std::string& id) {
  constexpr size_t kUidlIdLength = 20;
  base::deviceLog(base::kLogDetail, "SoupOverTcp:%s/%s:%u", id.c_str(), ip.c_str(), port);
  const bool isUidl = id.size() == kUidlIdLength;
  return ConnectOver(isUidl ? Transfer::kRdt : Transfer::kTcp, ip, port, id);
}

}  // namespace device_link
