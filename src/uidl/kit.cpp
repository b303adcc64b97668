#include "uidl/kit.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <unistd.h>

#include <algorithm>

#include "base/settings.h"

namespace uidl {
namespace {

std::atomic<uint16_t> localPort = 0;

// Every network's own broadcast address, unless the settings name another one than "everybody".
std::vector<in_addr> BroadcastAddresses() {
  const auto everybody = base::ResolveIpv4(base::settings().lanBroadcast, 0);
  if (everybody && everybody->sin_addr.s_addr != INADDR_BROADCAST) return {everybody->sin_addr};

  std::vector<in_addr> addresses;
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return addresses;
  for (const ifaddrs* one = interfaces; one; one = one->ifa_next) {
    if (!one->ifa_addr || one->ifa_addr->sa_family != AF_INET || !one->ifa_netmask) continue;
    if (!(one->ifa_flags & IFF_UP) || one->ifa_flags & IFF_LOOPBACK) continue;
    const auto address = reinterpret_cast<const sockaddr_in*>(one->ifa_addr)->sin_addr.s_addr;
    const auto mask = reinterpret_cast<const sockaddr_in*>(one->ifa_netmask)->sin_addr.s_addr;
    addresses.push_back({address | ~mask});
  }
  freeifaddrs(interfaces);
  return addresses;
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
  stop_ = newcomer_ = true;
  if (thread_.joinable()) thread_.join();
}

void Kit::Join(Member& member) {
  {
    const std::lock_guard lock(mutex_);
    members_.push_back(&member);
  }
  newcomer_ = true;
}

void Kit::Leave(Member& member) {
  std::unique_lock lock(mutex_);
  std::erase(members_, &member);
  changed_.wait(lock, [&] { return called_ != &member; });
}

void Kit::Broadcast(const Message& message) {
  sockaddr_in to{};
  to.sin_family = AF_INET;
  to.sin_port = htons(base::settings().uidlSearchPort);
  for (const in_addr address : BroadcastAddresses()) {
    to.sin_addr = address;
    Send(message, to);
  }
}

void Kit::Run() {
  base::NameThread("uidl");
  Clock::time_point next = Clock::now();
  while (!stop_) {
    auto datagram = socket_.Receive(next, &newcomer_);
    const bool isNew = newcomer_.exchange(false);
    if (datagram) {
      if (const auto message = Message::Read(std::move(datagram->data))) {
        ForEach([&](const Member& member) { return member.Takes(*message); },
                [&](Member& member) { member.OnMessage(*message, datagram->from); });
      }
    }
    const auto now = Clock::now();
    if (!isNew && now < next) continue;
    next = Clock::time_point::max();
    ForEach([](const Member&) { return true; },
            [&](Member& member) { next = std::min(next, member.OnTime(now)); });
  }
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
