#include "uidl/connect/port_search.h"

#include <algorithm>
#include <iterator>

#include "base/thread.h"

namespace uidl {
namespace {

constexpr milliseconds kStep{1};
constexpr milliseconds kLook{50};  // how often to check for a stop

uint16_t RandomPort() {
  constexpr int kFirst = 1025;
  return kFirst + base::RandomNumber() % (0x10000 - kFirst);
}

}  // namespace

PortSearch::PortSearch(std::shared_ptr<Kit> kit) : kit_(std::move(kit)) {}

PortSearch::~PortSearch() {
  stop_ = true;
  if (thread_.joinable()) thread_.join();
}

void PortSearch::GuessPorts(const std::vector<sockaddr_in>& addresses, const Message& knock,
                            milliseconds step) {
  AddAddresses(addresses);
  base::StartThread(thread_, "uidl_ports", [this, knock, step] { Guess(knock, step); });
}

void PortSearch::OfferPorts(const std::vector<sockaddr_in>& addresses, const Message& knock) {
  AddAddresses(addresses);
  offered_ = OfferedPorts::Of(kit_);
  base::StartThread(thread_, "uidl_ports", [this, knock] { Offer(knock); });
}

void PortSearch::AddAddresses(const std::vector<sockaddr_in>& addresses) {
  constexpr size_t kMost = 8;
  const std::lock_guard lock(mutex_);
  for (const sockaddr_in& address : addresses) {
    const auto isIt = [&](const sockaddr_in& other) { return IsSame(address, other); };
    if (std::ranges::none_of(addresses_, isIt)) addresses_.insert(addresses_.begin(), address);
  }
  if (addresses_.size() > kMost) addresses_.resize(kMost);
}

std::vector<sockaddr_in> PortSearch::addresses() const {
  const std::lock_guard lock(mutex_);
  return addresses_;
}

// Each round tries ports above and below a base port, and random ports. The base ports are the
// peer's known ports, and in the last round a random port.
void PortSearch::Guess(const Message& knock, milliseconds pause) {
  constexpr int kRounds = 3;
  constexpr int kSteps = 1024;
  auto next = Clock::now();
  for (int round = 0; round < kRounds; ++round) {
    const uint16_t random = RandomPort();
    for (int step = 0; step < kSteps; ++step) {
      for (sockaddr_in address : addresses()) {
        const int middle = round < kRounds - 1 ? ntohs(address.sin_port) : random;
        const int distance = step / 3;
        address.sin_port = htons(step % 3 == 0   ? middle + distance
                                 : step % 3 == 1 ? middle - distance
                                                 : RandomPort());
        kit_->Send(knock, address);
      }
      std::this_thread::sleep_until(next += pause);
      if (stop_ || isOver_) return;
    }
  }
}

void PortSearch::Offer(const Message& knock) {
  constexpr std::chrono::seconds kRepeat{5};
  const OfferedPorts::Ports ports = offered_->Take();
  while (!stop_ && !isOver_) {
    for (const auto& port : ports) {
      port->KnockNearby(addresses(), knock);
      std::this_thread::sleep_for(kStep);
      if (stop_ || isOver_) break;
    }
    const auto repeat = Clock::now() + kRepeat;
    while (!stop_ && !isOver_ && Clock::now() < repeat) std::this_thread::sleep_for(kLook);
  }
  std::ranges::copy_if(ports, std::back_inserter(found_), &OfferedPort::isFound);
}

}  // namespace uidl
