// Connects the device to clients that a server or a relay has announced, by hole punching or over
// the relay.
#pragma once

#include <functional>

#include "uidl/connect/port_search.h"
#include "uidl/device/session_acceptor.h"

namespace uidl {

class AnnouncedClients final : public MessageHandler {
 public:
  // onPunchRequest is called whenever a server asks the device to punch a hole to a client. It
  // receives the server's address.
  AnnouncedClients(std::shared_ptr<Endpoint> endpoint, std::shared_ptr<SessionAcceptor> acceptor,
                   std::function<void(const sockaddr_in& server)> onPunchRequest);

  bool AcceptsMessage(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point now) override;

 private:
  struct ActivePortSearch {
    std::weak_ptr<Link> link;
    std::shared_ptr<PortSearch> ports;
    Clock::time_point giveUpTime;  // when to end the search if it has found no port
  };

  void PunchHoleToClient(const Message& message, const Peer& from);
  void AnswerRelayRequest(const Message& message, const Peer& from);
  void TryPunchingManyPorts(const std::shared_ptr<Link>& link, const Message& punchRequest);

  const std::shared_ptr<Endpoint> endpoint_;
  const std::shared_ptr<SessionAcceptor> acceptor_;
  const std::function<void(const sockaddr_in&)> onPunchRequest_;
  std::map<RandomId, ActivePortSearch> portSearches_;  // used only on the endpoint's thread
};

}  // namespace uidl
