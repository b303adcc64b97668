// Helpers for the tests: an endpoint that records its events, and a simulated network path between
// two endpoints.
#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/udp.h"
#include "rux.h"
#include "rux/core/packet.h"

namespace rux {

inline sockaddr_in LocalhostAddress(uint16_t port) {
  return *base::ResolveIpv4("127.0.0.1", port);
}

inline std::string ToHex(std::string_view bytes) {
  std::string text;
  for (const char byte : bytes) {
    for (const int digit : {byte >> 4 & 15, byte & 15}) text += "0123456789abcdef"[digit];
  }
  return text;
}

// Returns the last part of a test's name, for tests that run with both versions.
inline std::string VersionName(const testing::TestParamInfo<Version>& info) {
  return info.param == Version::kOne ? "One" : "Two";
}

// An endpoint that records its events. Tests can wait for them.
class TestEndpoint : public IRuxTcpSink {
 public:
  explicit TestEndpoint(Version version)
      : endpoint_(version == Version::kOne ? CreateRivaRoz() : RUX2::CreateRivaRoz()) {
    endpoint_->SetSink(this);
    char localhost[] = "127.0.0.1";
    EXPECT_TRUE(endpoint_->Create(localhost, 0));
  }
  void Destroy() {
    if (IRivaRoz* const endpoint = std::exchange(endpoint_, nullptr)) endpoint->Destroy();
  }
  // A derived class that overrides events must call Destroy in its own destructor, because the
  // endpoint still sends events until then.
  virtual ~TestEndpoint() { Destroy(); }

  IRivaRoz* operator->() const { return endpoint_; }
  sockaddr_in address() const {
    return LocalhostAddress(
        ntohs(reinterpret_cast<sockaddr_in*>(endpoint_->GetLocalAddr())->sin_port));
  }
  // If waitsForResult is true, returns only when the stream is connected or has failed.
  IRuxTcp* Connect(const sockaddr_in& to, std::string channel = {}, bool waitsForResult = true) {
    std::string ip = base::FormatIpAddress(to);
    return endpoint_->Connect(ip.data(), ntohs(to.sin_port), waitsForResult, 0, 0, 50,
                              channel.data(), nullptr, nullptr);
  }

  void OnStreamConnect(IRuxTcp* stream, int result) override {
    ChangeAndNotify([&] { (result == 0 ? connectedStreams_ : failedStreams_).push_back(stream); });
  }
  void OnStreamRead(IRuxTcp*, unsigned char* data, int length) override {
    ChangeAndNotify([&] { receivedData_.emplace_back(data, data + length); });
  }
  void OnStreamMsgRead(IRuxTcp*, unsigned char* data, int length) override {
    ChangeAndNotify([&] { receivedMessages_.emplace_back(data, data + length); });
  }
  void OnStreamBroken(IRuxTcp*) override {
    ChangeAndNotify([&] { ++brokenCount_; });
  }

  template <typename Condition>
  bool WaitUntil(const Condition& condition) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(60), condition);
  }
  IRuxTcp* WaitForStream() {
    EXPECT_TRUE(WaitUntil([&] { return !connectedStreams_.empty(); }));
    return connectedStreams_.empty() ? nullptr : connectedStreams_[0];
  }
  std::vector<std::string> WaitForData(size_t count) {
    EXPECT_TRUE(WaitUntil([&] { return receivedData_.size() >= count; }));
    return Get(receivedData_);
  }
  std::vector<std::string> WaitForMessages(size_t count) {
    EXPECT_TRUE(WaitUntil([&] { return receivedMessages_.size() >= count; }));
    return Get(receivedMessages_);
  }
  void WaitForBroken() {
    EXPECT_TRUE(WaitUntil([&] { return brokenCount_ > 0; }));
  }
  void WaitForFailure() {
    EXPECT_TRUE(WaitUntil([&] { return !failedStreams_.empty(); }));
  }
  int brokenCount() { return Get(brokenCount_); }
  size_t failedCount() { return Get(failedStreams_).size(); }
  size_t connectedCount() { return Get(connectedStreams_).size(); }

 protected:
  void ChangeAndNotify(const std::function<void()>& change) {
    const std::lock_guard lock(mutex_);
    change();
    changed_.notify_all();
  }

 private:
  template <typename Value>
  Value Get(Value& value) {
    const std::lock_guard lock(mutex_);
    return value;
  }

  IRivaRoz* endpoint_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<IRuxTcp*> connectedStreams_, failedStreams_;
  std::vector<std::string> receivedData_, receivedMessages_;
  int brokenCount_ = 0;
};

inline int Send(IRuxTcp* stream, std::string_view data) {
  return stream->SendBuff(const_cast<unsigned char*>(base::AsBytes(data).data()),
                          static_cast<int>(data.size()));
}
inline int SendMessage(IRuxTcp* stream, std::string_view data) {
  return stream->SendMsg(const_cast<unsigned char*>(base::AsBytes(data).data()),
                         static_cast<int>(data.size()));
}
// Waits until the stream accepts the data. Returns false if the stream is disconnected before that.
inline bool SendWhenPossible(IRuxTcp* stream, std::string_view data) {
  while (stream->IsConnected()) {
    if (Send(stream, data)) return true;
    stream->GetWaitEvent()->Wait(1000);
  }
  return false;
}

// A UDP socket with a thread that calls a function for each received datagram, until the object is
// destroyed.
class UdpListener {
 public:
  using Handler = std::function<void(base::UdpSocket& socket, const base::Datagram& datagram)>;

  explicit UdpListener(Handler handler)
      : handler_(std::move(handler)), thread_([this] { Run(); }) {}
  ~UdpListener() {
    stop_ = true;
    thread_.join();
  }

  sockaddr_in address() const { return LocalhostAddress(socket_.port()); }
  void Send(std::string_view datagram, const sockaddr_in& to) { socket_.Send(datagram, to); }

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

// Forwards datagrams between a client and an endpoint. Of every twenty datagrams, it drops one,
// duplicates one and delays one, so that others overtake it.
class LossyPath {
 public:
  explicit LossyPath(uint16_t port)
      : endpoint_(LocalhostAddress(port)),
        listener_(
            [this](base::UdpSocket& socket, const auto& datagram) { Forward(socket, datagram); }) {}

  sockaddr_in address() const { return listener_.address(); }
  void Cut() { isCut_ = true; }

 private:
  void Forward(base::UdpSocket& socket, const base::Datagram& datagram) {
    const bool isAnswer = datagram.from.sin_port == endpoint_.sin_port;
    if (!isAnswer) client_ = datagram.from;
    const sockaddr_in& to = isAnswer ? client_ : endpoint_;
    const int number = ++datagramCount_ % 20;
    if (number == 3 || isCut_) return;
    if (number == 7) {
      delayed_ = {datagram.data, to};
      return;
    }
    socket.Send(datagram.data, to);
    if (number == 11) socket.Send(datagram.data, to);
    if (number == 9) socket.Send(delayed_.data, delayed_.from);
  }

  const sockaddr_in endpoint_;
  sockaddr_in client_{};
  base::Datagram delayed_;  // "from" is the address that it will be sent to
  int datagramCount_ = 0;
  std::atomic<bool> isCut_ = false;
  UdpListener listener_;
};

}  // namespace rux
