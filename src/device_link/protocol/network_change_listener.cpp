#include "device_link/protocol/network_change_listener.h"

#include <mutex>
#include <vector>

#include "base/never_destroyed_singleton.h"
#include "base/thread.h"

namespace device_link {
namespace {

struct Listeners {
  std::mutex mutex;
  std::vector<std::weak_ptr<NetworkChangeListener>> all;  // guarded by mutex
};

Listeners& GetListeners() {
  return base::NeverDestroyedSingleton<Listeners>();
}

}  // namespace

std::shared_ptr<NetworkChangeListener> NetworkChangeListener::Create(
    std::function<void()> onNetworkChange) {
  const std::shared_ptr<NetworkChangeListener> listener(
      new NetworkChangeListener(std::move(onNetworkChange)));
  Listeners& listeners = GetListeners();
  const std::lock_guard lock(listeners.mutex);
  std::erase_if(listeners.all, [](const auto& entry) { return entry.expired(); });
  listeners.all.push_back(listener);
  return listener;
}

void NetworkChangeListener::NotifyOfNetworkChange() {
  std::vector<std::weak_ptr<NetworkChangeListener>> all;
  {
    Listeners& listeners = GetListeners();
    const std::lock_guard lock(listeners.mutex);
    all.swap(listeners.all);
  }
  for (const auto& entry : all) {
    const auto listener = entry.lock();
    if (!listener) continue;
    base::RunInBackground([listener] { listener->gate_.RunIfOpen(listener->onNetworkChange_); });
  }
}

}  // namespace device_link
