#include "device_link/protocol/network_bound.h"

#include <mutex>
#include <vector>

#include "base/thread.h"
#include "base/undying.h"

namespace device_link {
namespace {

struct Connections {
  std::mutex mutex;
  std::vector<std::weak_ptr<NetworkBound>> all;  // guarded by mutex
};

Connections& TheConnections() {
  return base::Undying<Connections>();
}

}  // namespace

std::shared_ptr<NetworkBound> NetworkBound::Create(std::function<void()> lose) {
  const std::shared_ptr<NetworkBound> connection(new NetworkBound(std::move(lose)));
  Connections& connections = TheConnections();
  const std::lock_guard lock(connections.mutex);
  std::erase_if(connections.all, [](const auto& one) { return one.expired(); });
  connections.all.push_back(connection);
  return connection;
}

void NetworkBound::LoseAll() {
  std::vector<std::weak_ptr<NetworkBound>> all;
  {
    Connections& connections = TheConnections();
    const std::lock_guard lock(connections.mutex);
    all.swap(connections.all);
  }
  for (const auto& one : all) {
    const auto connection = one.lock();
    if (!connection) continue;
    base::RunInBackground([connection] { connection->gate_.Pass(connection->lose_); });
  }
}

}  // namespace device_link
