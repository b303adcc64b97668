// The address gateway knows which server introduces clients to a device.
#pragma once

#include <atomic>
#include <string>

#include "p2p_link/link/options.h"
#include "p2p_link/link/transport.h"

namespace p2p_link {

struct Introduction {
  int result = 0;  // of the request; without success the rest is empty
  PeerAddress server;
  sockaddr_in echo{};  // tells others how they are seen from outside
  bool tcpOnly = false;
  uint32_t session = 0;
  // Keys of the connections to the server, the device and a relay.
  uint32_t serverKey = 0;
  uint32_t deviceKey = 0;
  uint32_t relayKey = 0;
};

Introduction AskGateway(const std::string& uid, const LinkOptions& options,
                        const std::atomic<bool>& stop);

// What a device learns when it registers.
struct DeviceIntroduction {
  int result = 0;  // without success the rest is empty
  std::string id;
  PeerAddress server;
  uint32_t serverKey = 0;
  bool tcpOnly = false;
  std::string stunServer;
};

DeviceIntroduction RegisterDevice(const iot_init_info_t& device, const LinkOptions& options,
                                  const std::atomic<bool>& stop);

}  // namespace p2p_link
