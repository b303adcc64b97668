// Two endpoints and what can lie between them.
#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/bytes.h"
#include "rux/endpoint.h"

namespace rux {

inline sockaddr_in Local(uint16_t port) {
  return *base::ResolveIpv4("127.0.0.1", port);
}

// For tests that run with both.
inline std::string VersionName(const testing::TestParamInfo<Version>& info) {
  return info.param == Version::kOne ? "One" : "Two";
}

// Writes down what it hears.
class Ear : public EndpointSink {
 public:
  void OnAccept(const StreamPtr& stream) override {
    Note([&] { accepted_.push_back(stream); });
  }
  void OnMessage(const StreamPtr&, std::span<const uint8_t> message) override {
    Note([&] { messages_.emplace_back(message.begin(), message.end()); });
  }
  void OnBroken(const StreamPtr&) override {
    Note([&] { ++broken_; });
  }

  std::vector<StreamPtr> WaitForAccepted(size_t count) {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(changed_.wait_for(lock, kLimit, [&] { return accepted_.size() >= count; }));
    return accepted_;
  }
  std::vector<std::string> WaitForMessages(size_t count) {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(changed_.wait_for(lock, kLimit, [&] { return messages_.size() >= count; }));
    return messages_;
  }
  void WaitForBroken() {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(changed_.wait_for(lock, kLimit, [&] { return broken_ > 0; }));
  }
  int broken() {
    const std::lock_guard lock(mutex_);
    return broken_;
  }

 private:
  static constexpr std::chrono::seconds kLimit{60};

  void Note(const std::function<void()>& change) {
    const std::lock_guard lock(mutex_);
    change();
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<StreamPtr> accepted_;
  std::vector<std::string> messages_;
  int broken_ = 0;
};

// Calls a function with each datagram that reaches its port, until it ends.
class Station {
 public:
  using Handler = std::function<void(base::UdpSocket& socket, const base::Datagram& datagram)>;

  explicit Station(Handler handler) : handler_(std::move(handler)), thread_([this] { Run(); }) {}
  ~Station() {
    stop_ = true;
    thread_.join();
  }

  sockaddr_in address() const { return Local(socket_.port()); }

 private:
  void Run() {
    while (!stop_) {
      if (const auto datagram =
              socket_.Receive(base::Clock::now() + std::chrono::hours(1), &stop_)) {
        handler_(socket_, *datagram);
      }
    }
  }

  const Handler handler_;
  base::UdpSocket socket_;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

// Passes datagrams between whoever sends first and an endpoint. Of every twenty it loses one,
// doubles one and lets one be overtaken.
class BadPath {
 public:
  explicit BadPath(uint16_t port)
      : endpoint_(Local(port)), station_([this](base::UdpSocket& socket, const auto& datagram) {
          Pass(socket, datagram);
        }) {}

  sockaddr_in address() const { return station_.address(); }
  void Cut() { isCut_ = true; }

 private:
  void Pass(base::UdpSocket& socket, const base::Datagram& datagram) {
    const bool isAnswer = datagram.from.sin_port == endpoint_.sin_port;
    if (!isAnswer) client_ = datagram.from;
    const sockaddr_in& to = isAnswer ? client_ : endpoint_;
    const int kind = ++count_ % 20;
    if (kind == 3 || isCut_) return;
    if (kind == 7) {
      late_ = {datagram.data, to};
      return;
    }
    socket.Send(datagram.data, to);
    if (kind == 11) socket.Send(datagram.data, to);
    if (kind == 9) socket.Send(late_.data, late_.from);
  }

  const sockaddr_in endpoint_;
  sockaddr_in client_{};
  base::Datagram late_;
  int count_ = 0;
  std::atomic<bool> isCut_ = false;
  Station station_;
};

}  // namespace rux
