/*
 * Accepts TCP clients on a free local port and relays bytes to and from a device port after a
 * fixed delay. One thread polls the sockets and turns what it sees into events, which later
 * connect, send or shut down. Because the delay is constant, events_ stays sorted by due time, and
 * data can't overtake the connection it needs.
 */
#include "test_devices/delayed_line.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <string>
#include <vector>

namespace test_devices {

using base::Clock;
using std::chrono::seconds;

struct DelayedLine::Direction {
  std::shared_ptr<base::Socket> from;
  std::shared_ptr<base::Socket> to;
  bool hasEnded = false;
};

DelayedLine::DelayedLine(uint16_t devicePort, base::milliseconds delay)
    : devicePort_(devicePort),
      delay_(delay),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address = *base::ParseIpv4("127.0.0.1", 0);
  socklen_t size = sizeof address;
  bind(listener_.fd(), reinterpret_cast<const sockaddr*>(&address), size);
  listen(listener_.fd(), SOMAXCONN);
  getsockname(listener_.fd(), reinterpret_cast<sockaddr*>(&address), &size);
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { RunThread(); });
}

DelayedLine::~DelayedLine() {
  // Makes poll report POLLHUP for the listener, which ends RunThread. Events that are still
  // waiting are dropped.
  listener_.Shutdown();
  thread_.join();
}

void DelayedLine::RunThread() {
  for (;;) {
    while (!events_.empty() && events_.front().due <= Clock::now()) {
      events_.front().action();
      events_.pop_front();
    }
    // Must happen before polled is built, because its entries after the first are matched to
    // directions_ by position.
    directions_.remove_if([](const Direction& direction) { return direction.hasEnded; });
    std::vector<pollfd> polled = {{listener_.fd(), POLLIN, 0}};
    for (const Direction& direction : directions_)
      polled.push_back({direction.from->fd(), POLLIN, 0});
    const auto remaining = events_.empty() ? seconds(60) : events_.front().due - Clock::now();
    // Rounds up, since a remaining 0.4 ms would otherwise become 0 and the loop would spin until
    // the event is due.
    const auto timeout = std::chrono::ceil<base::milliseconds>(remaining).count();
    if (poll(polled.data(), polled.size(), std::max<int>(timeout, 0)) <= 0) continue;
    auto polledDirection = polled.begin() + 1;
    for (Direction& direction : directions_) {
      if ((polledDirection++)->revents) ForwardData(direction);
    }
    if (polled[0].revents & POLLHUP) return;
    if (polled[0].revents) AcceptClient();
  }
}

void DelayedLine::RunDelayed(std::function<void()> action) {
  events_.push_back({Clock::now() + delay_, std::move(action)});
}

void DelayedLine::AcceptClient() {
  const auto client =
      std::make_shared<base::Socket>(accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC));
  // Starts empty and is filled by the delayed connect. Data from the client may be read earlier,
  // but its send events are queued behind that connect.
  const auto device = std::make_shared<base::Socket>();
  directions_.push_back({client, device});
  RunDelayed([this, client, device] {
    *device = base::ConnectTcp(*base::ParseIpv4("127.0.0.1", devicePort_), seconds(10));
    directions_.push_back({device, client});
  });
}

void DelayedLine::ForwardData(Direction& direction) {
  std::string bytes(64 * 1024, '\0');
  const ssize_t count = recv(direction.from->fd(), bytes.data(), bytes.size(), MSG_DONTWAIT);
  // An error counts as the end too.
  direction.hasEnded = count <= 0;
  if (direction.hasEnded) {
    RunDelayed([to = direction.to] { to->Shutdown(); });
  } else {
    bytes.resize(count);
    RunDelayed([to = direction.to, bytes] {
      base::SendAll(to->fd(), bytes.data(), bytes.size(), seconds(10));
    });
  }
}

}  // namespace test_devices
