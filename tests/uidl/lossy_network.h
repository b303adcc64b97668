// Simulates a network between a client and a device on this machine. Some datagrams get lost,
// duplicated or delayed. Clients have to search for the device at this object's port.
#pragma once

#include <map>
#include <mutex>
#include <random>
#include <thread>

#include "base/udp.h"

class LossyNetwork {
 public:
  // A number n stands for one in n datagrams, and 0 for none.
  struct Faults {
    unsigned lost = 20;
    unsigned duplicated = 50;
    unsigned delayed = 30;
    base::milliseconds delay{0};  // delayed datagrams are late by this time plus 1 to 20 ms
  };

  LossyNetwork(uint16_t devicePort, const Faults& faults)
      : device_(*base::ResolveIpv4("127.0.0.1", devicePort)),
        faults_(faults),
        toDevice_([this] { ForwardDatagrams(clientSide_, true); }),
        toClient_([this] { ForwardDatagrams(deviceSide_, false); }) {}
  ~LossyNetwork() {
    stop_ = true;
    toDevice_.join();
    toClient_.join();
  }

  uint16_t port() const { return clientSide_.port(); }
  void SetFaults(const Faults& faults) {
    const std::lock_guard lock(mutex_);
    faults_ = faults;
  }

 private:
  using Clock = base::Clock;

  // Forwards what one side sends. Each side is reached at the address that its
  // latest datagram came from.
  void ForwardDatagrams(base::UdpSocket& socket, bool isFromClient) {
    std::minstd_rand random(isFromClient);
    std::multimap<Clock::time_point, std::string> delayed;
    const auto oneIn = [&](unsigned count) { return count != 0 && random() % count == 0; };
    while (!stop_) {
      const auto next =
          delayed.empty() ? Clock::now() + std::chrono::hours(1) : delayed.begin()->first;
      auto datagram = socket.Receive(next, &stop_);
      for (; !delayed.empty() && Clock::now() >= delayed.begin()->first;
           delayed.erase(delayed.begin())) {
        Forward(delayed.begin()->second, isFromClient);
      }
      if (!datagram) continue;
      Faults faults;
      {
        const std::lock_guard lock(mutex_);
        (isFromClient ? client_ : device_) = datagram->from;
        faults = faults_;
      }
      if (oneIn(faults.lost)) continue;
      if (oneIn(faults.delayed)) {
        delayed.emplace(Clock::now() + faults.delay + base::milliseconds(1 + random() % 20),
                        datagram->data);
        continue;
      }
      Forward(datagram->data, isFromClient);
      if (oneIn(faults.duplicated)) Forward(datagram->data, isFromClient);
    }
  }

  void Forward(const std::string& data, bool isFromClient) {
    const std::lock_guard lock(mutex_);
    if (isFromClient) {
      deviceSide_.Send(data, device_);
    } else {
      clientSide_.Send(data, client_);
    }
  }

  base::UdpSocket clientSide_;  // the client talks to this socket
  base::UdpSocket deviceSide_;  // the device talks to this socket

  std::mutex mutex_;
  // Guarded by mutex_:
  sockaddr_in client_{};
  sockaddr_in device_;
  Faults faults_;

  std::atomic<bool> stop_ = false;
  std::thread toDevice_;
  std::thread toClient_;
};
