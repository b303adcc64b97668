// Connects the device to clients that have found it through a server: by hole
// punching, or over a relay.
#pragma once

#include <functional>

#include "uidl/connect/port_search.h"
#include "uidl/device/intake.h"

namespace uidl {

class Callers final : public Member {
 public:
  // onPunchRequest is called with the address of each server that has asked the device to punch a
  // hole.
  Callers(std::shared_ptr<Kit> kit, std::shared_ptr<Intake> intake,
          std::function<void(const sockaddr_in& server)> onPunched);

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;

 private:
  struct Search {
    std::weak_ptr<Link> link;
    std::shared_ptr<PortSearch> ports;
    Clock::time_point end;  // when to give up if no port has been found
  };

  void OnPunch(const Message& message, const Peer& from);
  void OnRelayKnock(const Message& message, const Peer& from);
  void SearchPorts(const std::shared_ptr<Link>& link, const Message& punch);

  const std::shared_ptr<Kit> kit_;
  const std::shared_ptr<Intake> intake_;
  const std::function<void(const sockaddr_in&)> onPunched_;
  std::map<RandomId, Search> searches_;  // used only on the endpoint's thread
};

}  // namespace uidl
