// A device as its clients find it: at a port, on the local network, and by its id.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "base/udp.h"
#include "p2p_link/link/acceptor.h"
#include "p2p_link/link/registration.h"
#include "p2p_link/link_library.h"

namespace p2p_link {

// Any thread may call once it listens.
class Device {
 public:
  // Registration takes the library's options.
  Device(Acceptor::Owner& owner, std::shared_ptr<LinkLibrary> library, const iot_init_info_t& info);
  ~Device() { Stop(); }

  // Once. False when it can't take links.
  bool Listen(uint16_t port);
  // Ends the threads that call the owner, but for those of links.
  void Stop();
  // Makes the device known by its id, if somebody can be asked to.
  void Register();

  void SetInfo(const iot_init_info_t& info);

 private:
  void AnswerSearch(const Acceptor& acceptor);

  Acceptor::Owner& owner_;
  const std::shared_ptr<LinkLibrary> library_;

  std::mutex mutex_;
  iot_init_info_t info_;  // guarded by mutex_

  std::optional<base::UdpSocket> searches_;     // of clients on the local network
  std::unique_ptr<Registration> registration_;  // outlives the acceptor, which calls it
  std::unique_ptr<Acceptor> acceptor_;
};

}  // namespace p2p_link
