// Requests to the address gateway, which knows the P2P server of each device.
#pragma once

#include <atomic>
#include <string>

#include "p2p_link/link/options.h"
#include "p2p_link/link/transport.h"

namespace p2p_link {

// The gateway's response to a client that wants to connect to a device.
struct GatewayResponse {
  // kOk, or the reason why the request has failed. If it has failed, the other members are empty.
  int result = 0;
  PeerAddress server;
  sockaddr_in echoServer{};  // a server that tells peers their public addresses
  bool tcpOnly = false;
  uint32_t session = 0;
  uint32_t serverKey = 0;  // identifies the connection to the P2P server
  uint32_t deviceKey = 0;  // identifies the connection to the device
  uint32_t relayKey = 0;   // identifies the connection to a relay
};

GatewayResponse QueryGateway(const std::string& uid, const LinkOptions& options,
                             const std::atomic<bool>& stop);

// The gateway's response to a device that registers.
struct RegistrationResponse {
  int result = 0;  // if this isn't kOk, the other members are empty
  std::string id;
  PeerAddress server;
  uint32_t serverKey = 0;
  bool tcpOnly = false;
  std::string stunServer;
};

RegistrationResponse RegisterDevice(const iot_init_info_t& device, const LinkOptions& options,
                                    const std::atomic<bool>& stop);

}  // namespace p2p_link
