// The device of a process: what clients find, and what makes it known to the servers.
#pragma once

#include "uidl/device/callers.h"
#include "uidl/device/login.h"

namespace uidl {

// Clients on the local network find it from the start. Any thread may call.
class Device {
 public:
  Device(const std::shared_ptr<Kit>& kit, const Intake::Options& options);
  ~Device();

  // In place of one that has ended. False while one runs.
  bool LogIn(const Login::Options& options, Login::Reports reports);
  bool LogsIn() const;
  // Null before the first one.
  std::shared_ptr<Login> login() const;
  Intake& intake() const { return *intake_; }

 private:
  const std::shared_ptr<Kit> kit_;
  const std::shared_ptr<Intake> intake_;
  const std::shared_ptr<Callers> callers_;

  mutable std::mutex mutex_;
  std::shared_ptr<Login> login_;  // guarded by mutex_
};

}  // namespace uidl
