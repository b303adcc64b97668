// Opens a way through the routers in front of client and device: both send datagrams to every
// address that the other may have, until one gets through.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "p2p_link/link/acceptor.h"
#include "p2p_link/link/gateway.h"
#include "p2p_link/link/packet_channel.h"

namespace p2p_link {

struct PunchedWay {
  int result = 0;
  sockaddr_in device{};       // where it is heard from
  sockaddr_in otherDevice{};  // the second address that it has told
};

// The channel is connected with the server.
PunchedWay Punch(PacketChannel& channel, const std::string& uid, const Introduction& introduction);

// The device's side. Used by the acceptor's thread.
class PunchAnswers {
 public:
  explicit PunchAnswers(Acceptor& acceptor) : acceptor_(acceptor) {}

  // From the server, or a punch, which belongs to no connection.
  void OnPacket(const Packet& packet, const sockaddr_in& from, Connection* on);
  // Punches when it is time to. Returns when it will be again.
  base::Clock::time_point Update(base::Clock::time_point now);

 private:
  struct Client {
    uint32_t number = 0;  // that the punches carry
    std::vector<sockaddr_in> targets;
    base::Clock::time_point end;
    base::Clock::time_point next = base::Clock::time_point::max();  // punches
    bool isHeard = false;
    int answers = 0;
  };

  void Accept(const Packet& request, const sockaddr_in& from, Connection& server);
  void Punch(uint32_t session, const Client& client, const sockaddr_in& to);

  Acceptor& acceptor_;
  std::map<uint32_t, Client> clients_;  // by the sessions of their links
};

}  // namespace p2p_link
