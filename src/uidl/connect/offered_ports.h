// Ports from which this side knocks, so that a device can guess one of them.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "uidl/kit.h"

namespace uidl {

class OfferedPort final : public Carrier, public std::enable_shared_from_this<OfferedPort> {
 public:
  OfferedPort();

  int fd() const { return socket_.fd(); }
  bool isFound() const { return isFound_; }
  bool Send(const Message& message, const sockaddr_in& to) override;
  // Opens this side's router. The knock ends before the device's, which might take offence.
  void KnockNearby(const std::vector<sockaddr_in>& addresses, const Message& knock);
  // The kit gets what has come.
  void Receive(Kit& kit);

 private:
  const base::Socket socket_;
  std::atomic<bool> isFound_ = false;
  std::mutex mutex_;  // held while the socket's reach is changed, and by whoever sends
};

// All searches of a kit share them, since a process may hold only so many descriptors. A port is open
// for as long as a search or a session holds it, and read while there are searches.
class OfferedPorts {
 public:
  using Ports = std::vector<std::shared_ptr<OfferedPort>>;

  static std::shared_ptr<OfferedPorts> Of(const std::shared_ptr<Kit>& kit);
  explicit OfferedPorts(std::shared_ptr<Kit> kit);
  ~OfferedPorts();

  Ports Take();

 private:
  void Run();

  const std::shared_ptr<Kit> kit_;
  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool stop_ = false;
  Ports ports_;

  std::thread thread_;
};

}  // namespace uidl
