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
  sockaddr_in deviceAddress{};        // the address from which the device's punch message came
  sockaddr_in secondDeviceAddress{};  // the second address that the device has announced
};

// Punches a hole to the device, which must be registered with this uid. The channel must be
// connected to the P2P server.
PunchResult PunchHole(PacketChannel& channel, const std::string& uid,
                      const GatewayResponse& gatewayResponse);

// The device's side of hole punching. Used only by the acceptor's thread.
class DeviceHolePuncher {
 public:
  explicit DeviceHolePuncher(Acceptor& acceptor) : acceptor_(acceptor) {}

  // Handles a packet from the P2P server, or a punch message, for which the connection is null.
  void OnPacket(const Packet& packet, const sockaddr_in& from, Connection* connection);
  // Sends the punch messages that are due. Returns when the next ones will be due.
  base::Clock::time_point SendDuePunches(base::Clock::time_point now);

 private:
  struct Client {
    uint32_t punchNumber = 0;  // identifies the punch messages of this client
    std::vector<sockaddr_in> targets;
    base::Clock::time_point deadline;
    // When to send the next punch messages.
    base::Clock::time_point nextPunchTime = base::Clock::time_point::max();
    bool hasReceivedPunch = false;
    int answerCount = 0;
  };

  void AcceptHoleOffer(const Packet& request, const sockaddr_in& from, Connection& server);
  void SendPunch(uint32_t session, const Client& client, const sockaddr_in& to);

  Acceptor& acceptor_;
  std::map<uint32_t, Client> clients_;  // by session id of the client's link
};

}  // namespace p2p_link
