// Asks a device's cloud server to bring client and device together.
//
// The socket that asks is the one that carries the session afterwards: server and device tell each
// other the public address that it has. Both requests return when they are through, or soon after
// stop has become true.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <string>

#include "base/udp.h"

namespace device_link::cloud {

// How the sessions of devices and relays go. Only the first is known here.
enum TransferMethod { kReliableUdp = 0 };

// Has the device and this client send to each other until their routers let both in: 0 and the
// device's address, or
//   -1  stopped                       -4  the device is offline
//   -2  the server didn't answer      -5  the device wants another transfer method
//   -3  nothing came from the device  -6  the device wasn't ready
int HoleReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::atomic<bool>& stop, sockaddr_in& device);

// Asks for a relay that joins the two ends of a channel: 0 and the relay's address, or
//   -1  stopped                       -3  the server refused
//   -2  the server didn't answer      -4  the relay wants another transfer method
int TurnReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::string& channelName, const std::atomic<bool>& stop, sockaddr_in& relay);

}  // namespace device_link::cloud
