// A device's connection to one of its servers, for networks that let no datagrams out.
#pragma once

#include <thread>

#include "uidl/connect/masters.h"
#include "uidl/wire/tcp_stream.h"

namespace uidl {

// Finds the servers over TCP, too. A link that breaks is replaced. Any thread may call.
class ServerLink {
 public:
  // The log-in is woken when there is news.
  ServerLink(std::shared_ptr<Kit> kit, const Member& login, std::shared_ptr<const Masters> masters,
             std::string uid, bool needsAdvance);
  ~ServerLink();

  bool Send(const Message& message);
  // Whether that is the present link.
  bool Is(const Carrier& carrier) const;
  // True once for each link: its server has to hear of the device.
  bool TakeNewLink() { return isNew_.exchange(false); }
  // Why there is no link yet; 0 as long as there may be one.
  int failure() const { return failure_; }

 private:
  void Run();
  void WakeLogin() { kit_->WakeAt(login_, Clock::now()); }
  bool FindServers();
  std::shared_ptr<TcpStream> ConnectToAny();
  // Those that can be reached.
  std::vector<std::shared_ptr<TcpStream>> Connect(const std::vector<sockaddr_in>& addresses);
  void Wait(std::chrono::seconds time);

  const std::shared_ptr<Kit> kit_;
  const Member& login_;
  const std::shared_ptr<const Masters> masters_;
  const std::string uid_;
  const bool needsAdvance_;
  // The thread's:
  std::vector<sockaddr_in> servers_;
  Clock::time_point asked_;  // the masters
  bool hasHadLink_ = false;

  std::atomic<bool> isNew_ = false;
  std::atomic<int> failure_ = 0;
  std::atomic<bool> stop_ = false;

  mutable std::mutex mutex_;
  std::condition_variable stopped_;
  // Guarded by mutex_:
  std::shared_ptr<TcpStream> link_;
  std::vector<std::weak_ptr<TcpStream>> streams_;  // the last ones, of which it is one

  std::thread thread_;
};

}  // namespace uidl
