#include "test_devices/slow_line.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <string>
#include <vector>

namespace test_devices {

using base::Clock;
using std::chrono::seconds;

struct SlowLine::Way {
  std::shared_ptr<base::Socket> from;
  std::shared_ptr<base::Socket> to;
  bool hasEnded = false;
};

SlowLine::SlowLine(uint16_t devicePort, base::milliseconds oneWay)
    : devicePort_(devicePort),
      oneWay_(oneWay),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address = *base::ParseIpv4("127.0.0.1", 0);
  socklen_t size = sizeof address;
  bind(listener_.fd(), reinterpret_cast<const sockaddr*>(&address), size);
  listen(listener_.fd(), SOMAXCONN);
  getsockname(listener_.fd(), reinterpret_cast<sockaddr*>(&address), &size);
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { Run(); });
}

SlowLine::~SlowLine() {
  listener_.Shutdown();
  thread_.join();
}

void SlowLine::Run() {
  for (;;) {
    while (!events_.empty() && events_.front().due <= Clock::now()) {
      events_.front().arrive();
      events_.pop_front();
    }
    ways_.remove_if([](const Way& way) { return way.hasEnded; });
    std::vector<pollfd> polled = {{listener_.fd(), POLLIN, 0}};
    for (const Way& way : ways_) polled.push_back({way.from->fd(), POLLIN, 0});
    const auto left = events_.empty() ? seconds(60) : events_.front().due - Clock::now();
    const auto limit = std::chrono::ceil<base::milliseconds>(left).count();
    if (poll(polled.data(), polled.size(), std::max<int>(limit, 0)) <= 0) continue;
    auto one = polled.begin() + 1;
    for (Way& way : ways_) {
      if ((one++)->revents) Read(way);
    }
    if (polled[0].revents & POLLHUP) return;
    if (polled[0].revents) Accept();
  }
}

void SlowLine::Later(std::function<void()> arrive) {
  events_.push_back({Clock::now() + oneWay_, std::move(arrive)});
}

void SlowLine::Accept() {
  const auto client =
      std::make_shared<base::Socket>(accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC));
  const auto device = std::make_shared<base::Socket>();
  ways_.push_back({client, device});
  Later([this, client, device] {
    *device = base::ConnectTcp(*base::ParseIpv4("127.0.0.1", devicePort_), seconds(10));
    ways_.push_back({device, client});
  });
}

void SlowLine::Read(Way& way) {
  std::string bytes(64 * 1024, '\0');
  const ssize_t count = recv(way.from->fd(), bytes.data(), bytes.size(), MSG_DONTWAIT);
  way.hasEnded = count <= 0;
  if (way.hasEnded) {
    Later([to = way.to] { to->Shutdown(); });
  } else {
    bytes.resize(count);
    Later(
        [to = way.to, bytes] { base::SendAll(to->fd(), bytes.data(), bytes.size(), seconds(10)); });
  }
}

}  // namespace test_devices
