// Helps two sides to meet of which one has a router that takes a new port for every destination.
// The other side has to guess the port.
#pragma once

#include <thread>

#include "uidl/connect/offered_ports.h"

namespace uidl {

class PortSearch {
 public:
  explicit PortSearch(std::shared_ptr<Kit> kit);
  ~PortSearch();

  // One of these, once. The addresses are those that the device was seen with.
  // Knocks at the ports around.
  void GuessPorts(const std::vector<sockaddr_in>& addresses, const Message& knock,
                  milliseconds step = milliseconds(1));
  // Knocks from many ports, so that the device can guess one. The kit gets what comes to them.
  void OfferPorts(const std::vector<sockaddr_in>& addresses, const Message& knock);
  // The device was seen with these as well.
  void AddAddresses(const std::vector<sockaddr_in>& addresses);
  // The sides have met, or have to do without. What the device has found stays open.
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
  OfferedPorts::Ports found_;  // the thread's
  std::thread thread_;
};

}  // namespace uidl
