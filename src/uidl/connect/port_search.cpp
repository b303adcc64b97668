#include "uidl/connect/port_search.h"

#include <algorithm>
#include <iterator>

#include "base/thread.h"

namespace uidl {
namespace {

constexpr milliseconds kOfferInterval{1};
constexpr milliseconds kStopCheckInterval{50};  // how often to check whether to stop

uint16_t RandomPort() {
  constexpr int kFirst = 1025;
  return kFirst + base::RandomNumber() % (0x10000 - kFirst);
}

}  // namespace

PortSearch::PortSearch(std::shared_ptr<Endpoint> endpoint) : endpoint_(std::move(endpoint)) {}

PortSearch::~PortSearch() {
  stop_ = true;
  if (thread_.joinable()) thread_.join();
}

void PortSearch::GuessPorts(const std::vector<sockaddr_in>& addresses, const Message& punchMessage,
                            milliseconds interval) {
  AddAddresses(addresses);
  base::StartThread(thread_, "uidl_ports", [this, punchMessage, interval] {
    PunchToGuessedPorts(punchMessage, interval);
  });
}

void PortSearch::OfferPorts(const std::vector<sockaddr_in>& addresses,
                            const Message& punchMessage) {
  AddAddresses(addresses);
  offeredPorts_ = OfferedPorts::GetForEndpoint(endpoint_);
  base::StartThread(thread_, "uidl_ports",
                    [this, punchMessage] { PunchFromOfferedPorts(punchMessage); });
}

void PortSearch::AddAddresses(const std::vector<sockaddr_in>& addresses) {
  constexpr size_t kMaxAddresses = 8;
  const std::lock_guard lock(mutex_);
  for (const sockaddr_in& address : addresses) {
    const auto isIt = [&](const sockaddr_in& other) { return IsSameAddress(address, other); };
    if (std::ranges::none_of(addresses_, isIt)) addresses_.insert(addresses_.begin(), address);
  }
  if (addresses_.size() > kMaxAddresses) addresses_.resize(kMaxAddresses);
}

std::vector<sockaddr_in> PortSearch::addresses() const {
  const std::lock_guard lock(mutex_);
  return addresses_;
}

// Tries ports above and below a base port, and also random ports. The base port is a known port of
// the peer, but in the last round it is random.
void PortSearch::PunchToGuessedPorts(const Message& punchMessage, milliseconds interval) {
  constexpr int kRounds = 3;
  constexpr int kSteps = 1024;
  auto next = Clock::now();
  for (int round = 0; round < kRounds; ++round) {
    const uint16_t randomPort = RandomPort();
    for (int step = 0; step < kSteps; ++step) {
      for (sockaddr_in address : addresses()) {
        const int basePort = round < kRounds - 1 ? ntohs(address.sin_port) : randomPort;
        const int distance = step / 3;
        address.sin_port = htons(step % 3 == 0   ? basePort + distance
                                 : step % 3 == 1 ? basePort - distance
                                                 : RandomPort());
        endpoint_->Send(punchMessage, address);
      }
      std::this_thread::sleep_until(next += interval);
      if (stop_ || isPunchingOver_) return;
    }
  }
}

void PortSearch::PunchFromOfferedPorts(const Message& punchMessage) {
  constexpr std::chrono::seconds kRepeatInterval{5};
  const OfferedPorts::Ports ports = offeredPorts_->OpenMissingPorts();
  while (!stop_ && !isPunchingOver_) {
    for (const auto& port : ports) {
      port->PunchHolesWithLowTtl(addresses(), punchMessage);
      std::this_thread::sleep_for(kOfferInterval);
      if (stop_ || isPunchingOver_) break;
    }
    const auto repeat = Clock::now() + kRepeatInterval;
    while (!stop_ && !isPunchingOver_ && Clock::now() < repeat)
      std::this_thread::sleep_for(kStopCheckInterval);
  }
  std::ranges::copy_if(ports, std::back_inserter(foundPorts_), &OfferedPort::isFoundByPeer);
}

}  // namespace uidl
