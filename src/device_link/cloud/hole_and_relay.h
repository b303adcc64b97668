// Hole punching and relays: asks a device's cloud server to bring client and device together.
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

// How the sessions of devices and relays go.
enum TransferMethod { kReliableUdp, kRux, kRux2 };

struct Peer {
  sockaddr_in address{};
  TransferMethod method = kRux2;  // for who is met without an introduction
};

// Has the device and this client send to each other until their routers let both in: 0 and the
// device, or
//   -1  stopped                       -4  the device is offline
//   -2  the server didn't answer      -5  the device has a transfer method that isn't known here
//   -3  nothing came from the device  -6  the device wasn't ready
int HoleReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::atomic<bool>& stop, Peer& device);

// Asks for a relay that joins the two ends of a channel: 0 and the relay, or
//   -1  stopped                       -3  the server refused
//   -2  the server didn't answer      -4  the relay has a transfer method that isn't known here
int TurnReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::string& channelName, const std::atomic<bool>& stop, Peer& relay);

}  // namespace device_link::cloud
