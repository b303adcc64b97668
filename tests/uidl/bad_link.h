#pragma once

#include <sys/socket.h>

#include <atomic>
#include <mutex>
#include <random>
#include <thread>
#include <utility>
#include <vector>

#include "base/udp.h"

// In percent of the datagrams.
struct LineFaults {
  unsigned lost = 0;
  unsigned doubled = 0;
  unsigned late = 0;
};

// A line between two kits on this machine that loses, doubles and delays datagrams, like a network
// at its limit.
class BadLink {
 public:
  // To the kit with this port. The other one finds it behind port().
  explicit BadLink(uint16_t devicePort, LineFaults faults = {})
      : device_(*base::ParseIpv4("127.0.0.1", devicePort)), faults_(faults) {
    for (base::UdpSocket* socket : {&front_, &back_}) {
      const int room = 4 << 20;
      setsockopt(socket->fd(), SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    }
    toDevice_ = std::thread([this] { Carry(front_, back_); });
    toClient_ = std::thread([this] { Carry(back_, front_); });
  }
  ~BadLink() {
    stop_ = true;
    toDevice_.join();
    toClient_.join();
  }

  uint16_t port() const { return front_.port(); }
  void Set(LineFaults faults) {
    const std::lock_guard lock(mutex_);
    faults_ = faults;
  }

 private:
  void Carry(base::UdpSocket& from, base::UdpSocket& to) {
    constexpr std::chrono::milliseconds kDelay{5};
    std::mt19937 random(1);
    std::vector<std::string> late;
    while (!stop_) {
      const auto datagram = from.Receive(base::Clock::now() + kDelay, &stop_);
      const sockaddr_in address = Address(from, datagram);
      if (datagram) {
        const auto happens = [&](unsigned percent) { return random() % 100 < percent; };
        const LineFaults faults = this->faults();
        if (happens(faults.lost)) continue;
        if (happens(faults.late)) {
          late.push_back(datagram->data);
          continue;
        }
        to.Send(datagram->data, address);
        if (happens(faults.doubled)) to.Send(datagram->data, address);
      }
      if (datagram && random() % 4 != 0) continue;
      for (const std::string& data : std::exchange(late, {})) to.Send(data, address);
    }
  }

  // Where datagrams from there go.
  sockaddr_in Address(const base::UdpSocket& from, const std::optional<base::Datagram>& datagram) {
    const std::lock_guard lock(mutex_);
    if (&from == &back_) return client_;
    if (datagram) client_ = datagram->from;
    return device_;
  }
  LineFaults faults() {
    const std::lock_guard lock(mutex_);
    return faults_;
  }

  base::UdpSocket front_;  // the client sees this one
  base::UdpSocket back_;
  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  const sockaddr_in device_;
  sockaddr_in client_{};
  LineFaults faults_;

  std::thread toDevice_;
  std::thread toClient_;
};
