// A device's TCP connection to one of its servers, for networks that block UDP.
#pragma once

#include <thread>

#include "uidl/connect/masters.h"
#include "uidl/wire/tcp_stream.h"

namespace uidl {

// Asks the masters over TCP for the device's servers, and connects to one of them. Connects again
// when the connection breaks. All functions are thread-safe.
class ServerLink {
 public:
  // Wakes the log-in when there is a new connection, or when connecting has failed for good.
  ServerLink(std::shared_ptr<Kit> kit, const Member& login, std::shared_ptr<const Masters> masters,
             std::string uid, bool needsAdvance);
  ~ServerLink();

  bool Send(const Message& message);
  // Returns whether this carrier is the current connection to the server.
  bool Is(const Carrier& carrier) const;
  // Returns true once for each new connection: the device has to log in over it.
  bool TakeNewLink() { return isNew_.exchange(false); }
  // Returns why connecting has failed for good, or 0.
  int failure() const { return failure_; }

 private:
  void Run();
  void WakeLogin() { kit_->WakeAt(login_, Clock::now()); }
  bool FindServers();
  std::shared_ptr<TcpStream> ConnectToAny();
  // Connects to all addresses at once. Returns the connections that succeeded, the fastest first.
  std::vector<std::shared_ptr<TcpStream>> Connect(const std::vector<sockaddr_in>& addresses);
  void Wait(std::chrono::seconds time);

  const std::shared_ptr<Kit> kit_;
  const Member& login_;
  const std::shared_ptr<const Masters> masters_;
  const std::string uid_;
  const bool needsAdvance_;
  // Used only on thread_:
  std::vector<sockaddr_in> servers_;
  Clock::time_point asked_;  // when the masters were asked last
  bool hasHadLink_ = false;

  std::atomic<bool> isNew_ = false;
  std::atomic<int> failure_ = 0;
  std::atomic<bool> stop_ = false;

  mutable std::mutex mutex_;
  std::condition_variable stopped_;
  // Guarded by mutex_:
  std::shared_ptr<TcpStream> link_;
  std::vector<std::weak_ptr<TcpStream>> streams_;  // kept for the destructor, which closes them

  std::thread thread_;
};

}  // namespace uidl
