// A device's TCP connection to one of its servers, for networks that block UDP.
#pragma once

#include <thread>

#include "uidl/connect/masters.h"
#include "uidl/wire/tcp_stream.h"

namespace uidl {

// Asks the master servers over TCP for the device's servers, and connects to one of them. Connects
// again when the connection is lost. All functions are thread-safe.
class ServerLink {
 public:
  // "login" is the handler to wake when there is a new connection, or when this object has stopped
  // trying to connect.
  ServerLink(std::shared_ptr<Endpoint> endpoint, const MessageHandler& login,
             std::shared_ptr<const MasterAddresses> masters, std::string uid,
             bool requiresAdvanceMode);
  ~ServerLink();

  bool Send(const Message& message);
  // Returns whether this is the current connection to a server.
  bool IsCurrentLink(const MessageTransport& transport) const;
  // Returns whether a new connection was established since the last call. The device must then log
  // in again.
  bool HasNewLinkSinceLastCall() { return hasNewLink_.exchange(false); }
  // Returns the error that has made this object stop trying to connect, or 0 if it still tries.
  int failureCode() const { return failureCode_; }

 private:
  void KeepConnectedToServer();
  void WakeLogin() { endpoint_->ScheduleHandler(login_, Clock::now()); }
  bool FindServers();
  std::shared_ptr<TcpStream> ConnectToFastestServer();
  // Connects to all addresses at the same time. Returns the successful connections, the fastest
  // first.
  std::vector<std::shared_ptr<TcpStream>> ConnectToEach(const std::vector<sockaddr_in>& addresses);
  void WaitUnlessStopped(std::chrono::seconds time);

  const std::shared_ptr<Endpoint> endpoint_;
  const MessageHandler& login_;
  const std::shared_ptr<const MasterAddresses> masters_;
  const std::string uid_;
  const bool requiresAdvanceMode_;
  // Used only on thread_:
  std::vector<sockaddr_in> servers_;
  Clock::time_point lastQuery_;  // when the master servers were last queried
  bool hasHadLink_ = false;

  std::atomic<bool> hasNewLink_ = false;
  std::atomic<int> failureCode_ = 0;
  std::atomic<bool> stop_ = false;

  mutable std::mutex mutex_;
  std::condition_variable stopped_;
  // Guarded by mutex_:
  std::shared_ptr<TcpStream> link_;
  std::vector<std::weak_ptr<TcpStream>> streams_;  // closed by the destructor, so that thread_ ends

  std::thread thread_;
};

}  // namespace uidl
