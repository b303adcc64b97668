#include "link_listener.h"

#include <gtest/gtest.h>

namespace {
constexpr std::chrono::seconds kTimeout{30};
}

std::string LinkListener::WaitForMessage() {
  std::unique_lock lock(mutex_);
  if (!changed_.wait_for(lock, kTimeout, [this] { return nextMessage_ < messages_.size(); })) {
    ADD_FAILURE() << "no message";
    return {};
  }
  return messages_[nextMessage_++];
}

int LinkListener::WaitForClose() {
  std::unique_lock lock(mutex_);
  if (!changed_.wait_for(lock, kTimeout, [this] { return !closes_.empty(); })) {
    ADD_FAILURE() << "not closed";
    return 0;
  }
  EXPECT_EQ(closes_.size(), 1u);
  return closes_[0];
}

iot_bandwidth_stat_t LinkListener::WaitForTraffic(int32_t minReceived) {
  std::unique_lock lock(mutex_);
  EXPECT_TRUE(changed_.wait_for(lock, kTimeout, [&] { return traffic_.rx_total >= minReceived; }));
  return traffic_;
}

void LinkListener::OnData(std::span<const uint8_t> message) {
  const std::lock_guard lock(mutex_);
  messages_.emplace_back(message.begin(), message.end());
  changed_.notify_all();
}

void LinkListener::OnClose(int code) {
  const std::lock_guard lock(mutex_);
  closes_.push_back(code);
  changed_.notify_all();
}

void LinkListener::OnBandwidthStatistics(const iot_bandwidth_stat_t& traffic) {
  const std::lock_guard lock(mutex_);
  traffic_ = traffic;
  changed_.notify_all();
}
