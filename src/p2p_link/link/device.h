// A device to which clients can connect by its address, through a search on the local network, or
// by its id.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "base/udp.h"
#include "p2p_link/link/acceptor.h"
#include "p2p_link/link/registration.h"
#include "p2p_link/link_library.h"

namespace p2p_link {

// After Listen() has returned, all functions can be called from any thread.
class Device {
 public:
  // The library provides the options for registering the device.
  Device(Acceptor::Owner& owner, std::shared_ptr<LinkLibrary> library, const iot_init_info_t& info);
  ~Device() { StopThreads(); }

  // Starts to accept clients on this port. Must be called only once. Returns false if the device
  // can't accept links.
  bool Listen(uint16_t port);
  // Stops accepting clients, and joins the threads that call the owner.
  void StopThreads();
  // Registers the device so that clients can find it by its id. Does nothing if no gateway is
  // configured.
  void RegisterWithGateway();

  void SetDeviceInfo(const iot_init_info_t& info);

 private:
  void AnswerSearch(const Acceptor& acceptor);

  Acceptor::Owner& owner_;
  const std::shared_ptr<LinkLibrary> library_;

  std::mutex mutex_;
  iot_init_info_t info_;  // guarded by mutex_

  // Receives searches from clients on the local network.
  std::optional<base::UdpSocket> searchSocket_;
  // Must be declared before acceptor_, because the acceptor uses this object until it is destroyed.
  std::unique_ptr<Registration> registration_;
  std::unique_ptr<Acceptor> acceptor_;
};

}  // namespace p2p_link
