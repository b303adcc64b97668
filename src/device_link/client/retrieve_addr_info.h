// Finds out by a device's id where it can be reached.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <optional>
#include <string>

namespace device_link {

// Each look-up returns once it has an answer, or soon after stop has become true. This class knows
// only the relay that the settings name.
class RetrieveAddrInfo {
 public:
  using Address = std::optional<sockaddr_in>;
  using Stop = std::atomic<bool>;

  virtual ~RetrieveAddrInfo() = default;

  virtual Address GetYoraAddr(const std::string& id, const Stop& stop);      // its cloud server
  virtual Address GetLocalTcpAddr(const std::string& id, const Stop& stop);  // its SOUP port
  virtual Address GetBubbleAddr(const std::string& id, const Stop& stop);
  virtual Address GetTcptProxy(const std::string& id, const Stop& stop);  // the WebSocket relay
};

}  // namespace device_link
