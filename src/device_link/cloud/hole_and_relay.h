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

// Why no hole could be punched to a device.
enum HoleFailure {
  kStopped = -1,
  kNoServerAnswer = -2,
  kNoPunch = -3,  // the device was ready, but nothing came from it
  kDeviceOffline = -4,
  kUnknownMethod = -5,  // the device has a transfer method that isn't known here
  kDeviceNotReady = -6,
};

// Has the device and this client send to each other until their routers let both in. Returns 0 and the
// device, or a HoleFailure.
int HoleReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::atomic<bool>& stop, Peer& device);

// Asks for a relay that joins the two ends of a channel: 0 and the relay, or
//   -1  stopped                       -3  the server refused
//   -2  the server didn't answer      -4  the relay has a transfer method that isn't known here
int TurnReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::string& channelName, const std::atomic<bool>& stop, Peer& relay);

}  // namespace device_link::cloud
