#include "uidl/connect/port_search.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>

#include "base/thread.h"

namespace uidl {
namespace {

constexpr milliseconds kStep{1};
constexpr milliseconds kLook{50};  // how soon a stop is noticed

uint16_t RandomPort() {
  constexpr int kFirst = 1025;
  return kFirst + base::RandomNumber() % (0x10000 - kFirst);
}

}  // namespace

// One of the ports that are offered.
class PortSearch::Port final : public Carrier, public std::enable_shared_from_this<Port> {
 public:
  Port() : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {}

  int fd() const { return socket_.fd(); }
  bool isFound() const { return isFound_; }

  bool Send(const Message& message, const sockaddr_in& to) override {
    const std::string data = message.Scrambled();
    return sendto(fd(), data.data(), data.size(), 0, reinterpret_cast<const sockaddr*>(&to),
                  sizeof to) == static_cast<ssize_t>(data.size());
  }

  // Opens this side's router. The knock ends before the device's, which might take offence.
  void KnockNearby(const std::vector<sockaddr_in>& addresses, const Message& knock) {
    constexpr int kNearby = 12;
    constexpr int kUsual = 128;
    setsockopt(fd(), IPPROTO_IP, IP_TTL, &kNearby, sizeof kNearby);
    for (const sockaddr_in& address : addresses) Send(knock, address);
    setsockopt(fd(), IPPROTO_IP, IP_TTL, &kUsual, sizeof kUsual);
  }

  void Receive(Kit& kit) {
    constexpr size_t kLongest = 2048;
    std::string data(kLongest, '\0');
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const ssize_t length =
        recvfrom(fd(), data.data(), data.size(), 0, reinterpret_cast<sockaddr*>(&from), &size);
    if (length <= 0) return;
    data.resize(length);
    auto message = Message::Read(std::move(data));
    if (!message) return;
    isFound_ = true;
    kit.Post(std::move(*message), {shared_from_this(), from});
  }

 private:
  const base::Socket socket_;
  bool isFound_ = false;
};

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

// First around the ports that the device was seen on, then around one taken at random.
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
  constexpr size_t kPorts = 230;
  constexpr std::chrono::seconds kRepeat{5};
  while (ports_.size() < kPorts) ports_.push_back(std::make_shared<Port>());
  while (!stop_ && !isOver_) {
    for (const auto& port : ports_) {
      port->KnockNearby(addresses(), knock);
      Receive(kStep);
      if (stop_ || isOver_) break;
    }
    const auto repeat = Clock::now() + kRepeat;
    while (!stop_ && !isOver_ && Clock::now() < repeat) Receive(kLook);
  }
  ports_.remove_if([](const auto& port) { return !port->isFound(); });
  while (!stop_ && !ports_.empty()) Receive(kLook);
}

void PortSearch::Receive(milliseconds limit) {
  std::vector<pollfd> entries;
  for (const auto& port : ports_) entries.push_back({port->fd(), POLLIN, 0});
  if (poll(entries.data(), entries.size(), limit.count()) <= 0) return;
  auto entry = entries.begin();
  for (const auto& port : ports_) {
    if ((entry++)->revents != 0) port->Receive(*kit_);
  }
}

}  // namespace uidl
