// Records what a link reports to its sink.
#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "p2p_link/link.h"

class LinkListener final : public p2p_link::LinkSink {
 public:
  // These functions wait for the link's next report, and fail the test if that takes too long.
  std::string WaitForMessage();
  int WaitForClose();
  iot_bandwidth_stat_t WaitForTraffic(int32_t minReceived);

 private:
  void OnData(std::span<const uint8_t> message) override;
  void OnClose(int code) override;
  void OnBandwidthStatistics(const iot_bandwidth_stat_t& traffic) override;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<std::string> messages_;
  size_t nextMessage_ = 0;
  std::vector<int> closes_;
  iot_bandwidth_stat_t traffic_{};
};
