#include "uidl/connect/offered_ports.h"

#include <poll.h>
#include <sys/socket.h>

#include <map>
#include <utility>

#include "base/never_destroyed_singleton.h"
#include "base/thread.h"

namespace uidl {

OfferedPort::OfferedPort()
    : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {}

bool OfferedPort::Send(const Message& message, const sockaddr_in& to) {
  const std::string data = message.Scrambled();
  const std::lock_guard lock(mutex_);
  return sendto(fd(), data.data(), data.size(), 0, reinterpret_cast<const sockaddr*>(&to),
                sizeof to) == static_cast<ssize_t>(data.size());
}

void OfferedPort::PunchHolesWithLowTtl(const std::vector<sockaddr_in>& addresses,
                                       const Message& punchMessage) {
  constexpr int kLowTtl = 12;
  constexpr int kDefaultTtl = 128;
  const std::string data = punchMessage.Scrambled();
  const std::lock_guard lock(mutex_);
  setsockopt(fd(), IPPROTO_IP, IP_TTL, &kLowTtl, sizeof kLowTtl);
  for (const sockaddr_in& to : addresses) {
    sendto(fd(), data.data(), data.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
  }
  setsockopt(fd(), IPPROTO_IP, IP_TTL, &kDefaultTtl, sizeof kDefaultTtl);
}

void OfferedPort::ForwardMessageTo(Endpoint& endpoint) {
  constexpr size_t kMaxDatagramSize = 2048;
  std::string data(kMaxDatagramSize, '\0');
  sockaddr_in from{};
  socklen_t size = sizeof from;
  const ssize_t length =
      recvfrom(fd(), data.data(), data.size(), 0, reinterpret_cast<sockaddr*>(&from), &size);
  if (length <= 0) return;
  data.resize(length);
  auto message = Message::Read(std::move(data));
  if (!message) return;
  isFoundByPeer_ = true;
  endpoint.QueueReceivedMessage(std::move(*message), {shared_from_this(), from});
}

std::shared_ptr<OfferedPorts> OfferedPorts::GetForEndpoint(
    const std::shared_ptr<Endpoint>& endpoint) {
  static std::mutex mutex;
  using All = std::map<std::weak_ptr<Endpoint>, std::weak_ptr<OfferedPorts>, std::owner_less<>>;
  auto& all = base::NeverDestroyedSingleton<All>();
  const std::lock_guard lock(mutex);
  std::erase_if(all, [](const auto& one) { return one.second.expired(); });
  std::shared_ptr<OfferedPorts> ports = all[endpoint].lock();
  if (!ports) all[endpoint] = ports = std::make_shared<OfferedPorts>(endpoint);
  return ports;
}

OfferedPorts::OfferedPorts(std::shared_ptr<Endpoint> endpoint) : endpoint_(std::move(endpoint)) {
  base::StartThread(thread_, "uidl_ports", [this] { ForwardMessagesUntilStopped(); });
}

OfferedPorts::~OfferedPorts() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  changed_.notify_all();
  if (thread_.joinable()) thread_.join();
}

OfferedPorts::Ports OfferedPorts::OpenMissingPorts() {
  constexpr size_t kPortCount = 230;
  const std::lock_guard lock(mutex_);
  while (ports_.size() < kPortCount) ports_.push_back(std::make_shared<OfferedPort>());
  changed_.notify_all();
  return ports_;
}

void OfferedPorts::ForwardMessagesUntilStopped() {
  // How often to check whether to stop, and whether unused ports can be closed.
  constexpr int kCheckIntervalMs = 50;
  std::vector<pollfd> entries;
  for (;;) {
    Ports ports;
    {
      std::unique_lock lock(mutex_);
      std::erase_if(ports_, [](const auto& port) { return port.use_count() == 1; });
      changed_.wait(lock, [&] { return stop_ || !ports_.empty(); });
      if (stop_) return;
      ports = ports_;
    }
    entries.clear();
    for (const auto& port : ports) entries.push_back({port->fd(), POLLIN, 0});
    if (poll(entries.data(), entries.size(), kCheckIntervalMs) <= 0) continue;
    for (size_t i = 0; i < ports.size(); ++i) {
      if (entries[i].revents != 0) ports[i]->ForwardMessageTo(*endpoint_);
    }
  }
}

}  // namespace uidl
