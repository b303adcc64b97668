// The device that runs in this process: it accepts clients and logs in to the servers.
#pragma once

#include "uidl/device/announced_clients.h"
#include "uidl/device/login.h"

namespace uidl {

// Clients on the local network can find the device as soon as this object exists. Other clients can
// find it after it has logged in. All functions are thread-safe.
class Device {
 public:
  Device(const std::shared_ptr<Endpoint>& endpoint, const SessionAcceptor::Options& options);
  ~Device();

  // Starts to log in to the servers. Returns false if an earlier log-in is still active.
  bool StartLogin(const Login::Options& options, Login::Callbacks callbacks);
  bool HasActiveLogin() const;
  // Returns the latest log-in, or null if there was none.
  std::shared_ptr<Login> login() const;
  SessionAcceptor& acceptor() const { return *acceptor_; }

 private:
  const std::shared_ptr<Endpoint> endpoint_;
  const std::shared_ptr<SessionAcceptor> acceptor_;
  const std::shared_ptr<AnnouncedClients> announcedClients_;

  mutable std::mutex mutex_;
  std::shared_ptr<Login> login_;  // guarded by mutex_
};

}  // namespace uidl
