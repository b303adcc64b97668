// The peer and the sink of a transfer, for the tests of transfers.
#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "device_link/transfer/transfer.h"
#include "test_devices/tcp_server.h"

namespace device_link {

// Sends the same bytes to every client, and then closes the connection if closesLink is true.
class GreetingSession final : public test_devices::Session {
 public:
  GreetingSession(test_devices::Link& link, const std::string& greeting, bool closesLink)
      : Session(link) {
    link.Send(greeting);
    if (closesLink) link.Close();
  }

 private:
  size_t ConsumeMessage(std::string_view received) override { return received.size(); }
};

class Receiver final : public TransferSink {
 public:
  void OnPack(std::span<const uint8_t> message) override {
    const std::lock_guard lock(mutex_);
    messages_.emplace_back(message.begin(), message.end());
  }
  void OnDisconnect() override {
    const std::lock_guard lock(mutex_);
    ++disconnectCount_;
    disconnected_.notify_all();
  }

  // Waits until the connection has ended, and returns the messages that arrived before that.
  std::vector<std::string> WaitForDisconnect() {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(disconnected_.wait_for(lock, std::chrono::seconds(30),
                                       [&] { return disconnectCount_ > 0; }));
    return messages_;
  }
  int CountDisconnects() {
    const std::lock_guard lock(mutex_);
    return disconnectCount_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable disconnected_;
  // Guarded by mutex_:
  std::vector<std::string> messages_;
  int disconnectCount_ = 0;
};

}  // namespace device_link
