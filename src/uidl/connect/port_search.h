// Helps hole punching when the router of one side uses a new public port for each destination. The
// other side doesn't know this port and has to guess it.
#pragma once

#include <thread>

#include "uidl/connect/offered_ports.h"

namespace uidl {

class PortSearch {
 public:
  explicit PortSearch(std::shared_ptr<Kit> kit);
  ~PortSearch();

  // Call either GuessPorts or OfferPorts, and only once. Both take the peer's known public
  // addresses.

  // Sends punch messages to many ports of the peer, most of them close to the known ones.
  void GuessPorts(const std::vector<sockaddr_in>& addresses, const Message& knock,
                  milliseconds step = milliseconds(1));
  // Sends punch messages from many ports, so that the peer can guess one of them. Messages that
  // arrive there are passed to the endpoint.
  void OfferPorts(const std::vector<sockaddr_in>& addresses, const Message& knock);
  // Adds public addresses of the peer while the search is running.
  void AddAddresses(const std::vector<sockaddr_in>& addresses);
  // Stops sending punch messages, after success or failure. Ports that the peer has found stay
  // open.
  void StopKnocking() { isOver_ = true; }

 private:
  void Guess(const Message& knock, milliseconds pause);
  void Offer(const Message& knock);
  std::vector<sockaddr_in> addresses() const;

  const std::shared_ptr<Kit> kit_;
  mutable std::mutex mutex_;
  std::vector<sockaddr_in> addresses_;  // guarded by mutex_
  std::atomic<bool> isOver_ = false;
  std::atomic<bool> stop_ = false;
  std::shared_ptr<OfferedPorts> offered_;
  OfferedPorts::Ports found_;  // used only by the thread
  std::thread thread_;
};

}  // namespace uidl
