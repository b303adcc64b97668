// One end of links, as applications of the link library know it: a device, or a client.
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

// Whether this thread is inside a caller's function, and so can't wait for a link of the library.
inline thread_local bool isCallingBack = false;

template <class Function, class... Arguments>
void CallBack(Function function, Arguments... arguments) {
  if (!function) return;
  const bool before = std::exchange(isCallingBack, true);
  function(arguments...);
  isCallingBack = before;
}

using DataHook = void (*)(void* user, iot_link_t*, const void* data, unsigned long size);

}  // namespace p2p_link

// Any thread may call.
struct iot_t final : p2p_link::Acceptor::Owner {
 public:
  iot_t(const iot_init_info_t& info, const iot_link_ops_t& callbacks);
  ~iot_t() { Stop(); }

  // Ends the threads that call the application, but for those of links.
  void Stop();

  // False when it has as many links as it may have, or has ended.
  bool Add(const std::shared_ptr<iot_link_t>& link);

  const iot_link_ops_t ops;
  base::Gate gate;  // in front of all that the application hears, also of links that it has closed
  const std::shared_ptr<p2p_link::LinkLibrary> library = std::make_shared<p2p_link::LinkLibrary>();
  std::atomic<p2p_link::DataHook> dataHook = nullptr;
  base::Handles<iot_link_t> links{100};
  std::optional<p2p_link::Device> device;  // a client has none

 private:
  void OnOpen(const std::shared_ptr<p2p_link::AcceptedLink>& link) override;
  void OnError(int code, const std::string& text) override;
};

namespace p2p_link {

// Those whose pointers are good.
base::Handles<iot_t>& instances();

}  // namespace p2p_link
