// Hole punching: opens a direct path through the routers of client and device. Both sides send
// punch messages to all known addresses of the peer, until a message gets through.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "p2p_link/link/acceptor.h"
#include "p2p_link/link/gateway.h"
#include "p2p_link/link/packet_channel.h"

namespace p2p_link {

struct PunchResult {
  int result = 0;
  sockaddr_in deviceAddress{};        // the address from which the device's punch message arrived
  sockaddr_in secondDeviceAddress{};  // the device's second address in the P2P server's answer
};

// Opens a direct path to the device with this id. Before the call, the channel must be connected to
// the P2P server.
PunchResult PunchHole(PacketChannel& channel, const std::string& uid,
                      const GatewayResponse& gatewayResponse);

// Does the device's part of hole punching. Used only by the acceptor's thread.
class DeviceHolePuncher {
 public:
  explicit DeviceHolePuncher(Acceptor& acceptor) : acceptor_(acceptor) {}

  // Handles a packet from the P2P server, or a client's punch message. For a punch message,
  // "connection" is null, because the message arrives outside any connection.
  void OnPacket(const Packet& packet, const sockaddr_in& from, Connection* connection);
  // Sends the punch messages that are due. Returns when to call this function again.
  base::Clock::time_point SendDuePunches(base::Clock::time_point now);

 private:
  struct Client {
    uint32_t punchNumber = 0;  // identifies the punch messages of this client
    std::vector<sockaddr_in> targets;
    base::Clock::time_point deadline;
    // The default value means that the P2P server hasn't yet asked the device to start punching.
    base::Clock::time_point nextPunchTime = base::Clock::time_point::max();
    bool hasReceivedPunch = false;
    int answerCount = 0;
  };

  void PrepareHolePunching(const Packet& request, const sockaddr_in& from, Connection& server);
  void SendPunchMessage(uint32_t session, const Client& client, const sockaddr_in& to);

  Acceptor& acceptor_;
  std::map<uint32_t, Client> clients_;  // by session id of the client's link
};

}  // namespace p2p_link
