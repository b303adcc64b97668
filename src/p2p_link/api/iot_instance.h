// An instance of the link library, which an application creates with IOT_Init. It is either a
// client or a device.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "base/gate.h"
#include "base/handles.h"
#include "iot.h"
#include "p2p_link/link/device.h"

namespace p2p_link {

// True while the current thread is running a callback of the application. The thread may then be
// one of the library's own threads, so it must not wait for these threads.
inline thread_local bool isInCallback = false;

template <class Function, class... Arguments>
void RunCallback(Function function, Arguments... arguments) {
  if (!function) return;
  const bool wasInCallback = std::exchange(isInCallback, true);
  function(arguments...);
  isInCallback = wasInCallback;
}

using DataCallback = void (*)(void* user, iot_link_t* link, const void* data, unsigned long size);

}  // namespace p2p_link

// A client or a device of the link library. All functions can be called from any thread.
struct iot_t final : p2p_link::Acceptor::Owner {
 public:
  iot_t(const iot_init_info_t& info, const iot_link_ops_t& callbacks);
  ~iot_t() { StopThreads(); }

  // Stops the threads that run the application's callbacks, except for the threads of a client's
  // links. These threads end when their links are closed.
  void StopThreads();

  // Returns false if the instance has the maximum number of links or is being closed.
  bool AddLink(const std::shared_ptr<iot_link_t>& link);

  const iot_link_ops_t ops;
  base::Gate callbackGate;  // closing it stops all callbacks, even those of removed links
  const std::shared_ptr<p2p_link::LinkLibrary> library = std::make_shared<p2p_link::LinkLibrary>();
  // If set, receives the data of all links instead of ops.on_data.
  std::atomic<p2p_link::DataCallback> dataHook = nullptr;
  base::Handles<iot_link_t> links{100};
  std::optional<p2p_link::Device> device;  // empty if the instance is a client

 private:
  void OnLinkOpen(const std::shared_ptr<p2p_link::AcceptedLink>& link) override;
  void OnError(int code, const std::string& text) override;
};

namespace p2p_link {

// Returns all instances that haven't been closed. When an application passes a pointer to an
// instance, the pointer is looked up here before it is used.
base::Handles<iot_t>& instances();

}  // namespace p2p_link
