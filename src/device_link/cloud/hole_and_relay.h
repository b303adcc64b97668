// Asks a cloud server to connect the client and a device, either by hole punching or through a
// relay. The session must use the same socket as the request, because the server sends the public
// address of this socket to the device.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <string>

#include "base/udp.h"

namespace device_link::cloud {

// The protocol that transmits the messages of a session.
enum TransferMethod { kReliableUdp, kRux, kRux2 };

struct Peer {
  sockaddr_in address{};
  TransferMethod method = kRux2;  // used if the server's answer contains no method
};

// The results of HoleReq if it fails.
enum HoleFailure {
  kStopped = -1,
  kNoServerAnswer = -2,
  kNoPunch = -3,  // the device was ready, but its punch message hasn't arrived
  kDeviceOffline = -4,
  kUnknownMethod = -5,  // the device uses a transfer method that this client doesn't support
  kDeviceNotReady = -6,
};

// Makes the client and the device send packets to each other until their routers accept the
// packets. Returns 0 and sets "device", or returns a HoleFailure.
int HoleReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::atomic<bool>& stop, Peer& device);

// Requests a relay that connects the client and the device through the named channel. Returns 0 and
// sets "relay", or returns one of these errors:
//
//   -1  stopped
//   -2  the server hasn't answered
//   -3  the server has refused the request
//   -4  the relay uses a transfer method that this client doesn't support
int TurnReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::string& channelName, const std::atomic<bool>& stop, Peer& relay);

}  // namespace device_link::cloud
