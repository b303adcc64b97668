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
  ServerLink(std::shared_ptr<Endpoint> endpoint, const MessageHandler& login,
             std::shared_ptr<const MasterAddresses> masters, std::string uid,
             bool requiresAdvanceMode);
  ~ServerLink();

  bool Send(const Message& message);
  // Returns whether this carrier is the current connection to the server.
  bool IsCurrentLink(const MessageTransport& carrier) const;
  // Returns true once for each new connection: the device has to log in over it.
  bool TakeNewLinkFlag() { return hasNewLink_.exchange(false); }
  // Returns why connecting has failed for good, or 0.
  int failureCode() const { return failureCode_; }

 private:
  void Run();
  void WakeLogin() { endpoint_->ScheduleHandler(login_, Clock::now()); }
  bool FindServers();
  std::shared_ptr<TcpStream> ConnectToFastestServer();
  // Connects to all addresses at once. Returns the connections that succeeded, the fastest first.
  std::vector<std::shared_ptr<TcpStream>> ConnectToEach(const std::vector<sockaddr_in>& addresses);
  void Wait(std::chrono::seconds time);

  const std::shared_ptr<Endpoint> endpoint_;
  const MessageHandler& login_;
  const std::shared_ptr<const MasterAddresses> masters_;
  const std::string uid_;
  const bool requiresAdvanceMode_;
  // Used only on thread_:
  std::vector<sockaddr_in> servers_;
  Clock::time_point lastQuery_;  // when the masters were asked last
  bool hasHadLink_ = false;

  std::atomic<bool> hasNewLink_ = false;
  std::atomic<int> failureCode_ = 0;
  std::atomic<bool> stop_ = false;

  mutable std::mutex mutex_;
  std::condition_variable stopped_;
  // Guarded by mutex_:
  std::shared_ptr<TcpStream> link_;
  std::vector<std::weak_ptr<TcpStream>> streams_;  // kept for the destructor, which closes them

  std::thread thread_;
};

}  // namespace uidl
