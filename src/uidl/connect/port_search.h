// Helps hole punching if the router of one side uses a different public port for each destination.
// The other side doesn't know this port and has to guess it.
#pragma once

#include <thread>

#include "uidl/connect/offered_ports.h"

namespace uidl {

class PortSearch {
 public:
  explicit PortSearch(std::shared_ptr<Endpoint> endpoint);
  ~PortSearch();

  // Call either GuessPorts or OfferPorts, and call it only once. "addresses" are the peer's known
  // public addresses.

  // Sends punch messages to many ports of the peer: to ports close to those in "addresses", and to
  // random ports.
  void GuessPorts(const std::vector<sockaddr_in>& addresses, const Message& punchMessage,
                  milliseconds interval = milliseconds(1));
  // Sends punch messages from many ports of this machine, so that the peer can guess one of them.
  // Messages that arrive at these ports are passed to the endpoint.
  void OfferPorts(const std::vector<sockaddr_in>& addresses, const Message& punchMessage);
  // Adds more public addresses of the peer. Can be called while the search is running.
  void AddAddresses(const std::vector<sockaddr_in>& addresses);
  // Stops sending punch messages, because hole punching has succeeded or failed. Ports that were
  // offered to the peer stay open if they have received a message.
  void StopHolePunching() { isPunchingOver_ = true; }

 private:
  void PunchToGuessedPorts(const Message& punchMessage, milliseconds interval);
  void PunchFromOfferedPorts(const Message& punchMessage);
  std::vector<sockaddr_in> addresses() const;

  const std::shared_ptr<Endpoint> endpoint_;
  mutable std::mutex mutex_;
  std::vector<sockaddr_in> addresses_;  // guarded by mutex_
  std::atomic<bool> isPunchingOver_ = false;
  std::atomic<bool> stop_ = false;
  std::shared_ptr<OfferedPorts> offeredPorts_;
  // The offered ports that have received a message. They must stay open, because the session may
  // use one of them. Used only by thread_.
  OfferedPorts::Ports foundPorts_;
  std::thread thread_;
};

}  // namespace uidl
