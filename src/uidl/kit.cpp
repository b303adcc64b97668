#include "uidl/kit.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <unistd.h>

#include <algorithm>

#include "base/settings.h"

namespace uidl {
namespace {

std::atomic<uint16_t> localPort = 0;

struct Network {
  in_addr address;
  in_addr broadcast;
};

std::vector<Network> Networks() {
  std::vector<Network> networks;
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return networks;
  for (const ifaddrs* one = interfaces; one; one = one->ifa_next) {
    if (!one->ifa_addr || one->ifa_addr->sa_family != AF_INET || !one->ifa_netmask) continue;
    if (!(one->ifa_flags & IFF_UP) || one->ifa_flags & IFF_LOOPBACK) continue;
    const auto address = reinterpret_cast<const sockaddr_in*>(one->ifa_addr)->sin_addr;
    const auto mask = reinterpret_cast<const sockaddr_in*>(one->ifa_netmask)->sin_addr;
    networks.push_back({address, {address.s_addr | ~mask.s_addr}});
  }
  freeifaddrs(interfaces);
  return networks;
}

}  // namespace

bool KeepsSilentDevices() {
  static const bool keeps = access("notimeout", R_OK) == 0;
  return keeps;
}

void Kit::SetLocalPort(uint16_t port) {
  localPort = port;
}

std::shared_ptr<Kit> Kit::Get() {
  static std::mutex mutex;
  static std::weak_ptr<Kit> running;
  const std::lock_guard lock(mutex);
  std::shared_ptr<Kit> kit = running.lock();
  if (kit) return kit;
  kit.reset(new Kit(localPort));
  if (!kit->socket_) return nullptr;
  kit->thread_ = std::thread(&Kit::Run, kit.get());
  running = kit;
  return kit;
}

Kit::~Kit() {
  stop_ = true;
  WakeThread();
  if (thread_.joinable()) thread_.join();
}

void Kit::Join(Member& member) {
  {
    const std::lock_guard lock(mutex_);
    members_.push_back(&member);
  }
  WakeThread();
}

void Kit::Leave(Member& member) {
  std::unique_lock lock(mutex_);
  std::erase(members_, &member);
  changed_.wait(lock, [&] { return called_ != &member; });
}

void Kit::Broadcast(const Message& message) {
  auto to = base::ResolveIpv4(base::settings().lanBroadcast, base::settings().uidlSearchPort);
  if (!to) return;
  // Each network has an address of its own for everybody.
  if (to->sin_addr.s_addr != INADDR_BROADCAST) {
    Send(message, *to);
    return;
  }
  for (const Network& network : Networks()) {
    to->sin_addr = network.broadcast;
    Send(message, *to);
  }
}

std::vector<sockaddr_in> Kit::LocalAddresses() const {
  constexpr size_t kMost = 4;
  std::vector<sockaddr_in> addresses;
  for (const Network& network : Networks()) {
    if (addresses.size() == kMost) break;
    addresses.push_back({AF_INET, htons(socket_.port()), network.address, {}});
  }
  return addresses;
}

void Kit::Post(Message message, const Peer& from) {
  {
    const std::lock_guard lock(mutex_);
    posted_.emplace_back(std::move(message), from);
    if (posted_.size() > 1) return;
  }
  WakeThread();
}

// The thread looks at the mark now and then; a datagram to itself makes it do so at once.
void Kit::WakeThread() {
  isWoken_ = true;
  socket_.Send("wake", {AF_INET, htons(socket_.port()), {htonl(INADDR_LOOPBACK)}, {}});
}

void Kit::Run() {
  base::NameThread("uidl");
  Clock::time_point next = Clock::now();
  std::vector<std::pair<Message, Peer>> posted;
  while (!stop_) {
    auto datagram = socket_.Receive(next, &isWoken_);
    const bool isWoken = isWoken_.exchange(false);
    if (datagram) {
      if (const auto message = Message::Read(std::move(datagram->data))) {
        Handle(*message, {this, datagram->from});
      }
    }
    if (isWoken) {
      {
        const std::lock_guard lock(mutex_);
        posted.swap(posted_);
      }
      for (const auto& [message, from] : posted) Handle(message, from);
      posted.clear();
    }
    const auto now = Clock::now();
    if (!isWoken && now < next) continue;
    next = Clock::time_point::max();
    ForEach([](const Member&) { return true; },
            [&](Member& member) { next = std::min(next, member.OnTime(now)); });
  }
}

void Kit::Handle(const Message& message, const Peer& from) {
  ForEach([&](const Member& member) { return member.Takes(message); },
          [&](Member& member) { member.OnMessage(message, from); });
}

// Calls those that are still there when their turn comes.
template <class Predicate, class Call>
void Kit::ForEach(Predicate predicate, Call call) {
  std::unique_lock lock(mutex_);
  chosen_.clear();
  for (Member* member : members_) {
    if (predicate(*member)) chosen_.push_back(member);
  }
  for (Member* member : chosen_) {
    if (std::ranges::find(members_, member) == members_.end() || !predicate(*member)) continue;
    called_ = member;
    lock.unlock();
    call(*member);
    lock.lock();
    called_ = nullptr;
    changed_.notify_all();
  }
}

}  // namespace uidl
