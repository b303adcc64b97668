#include "p2p_link/link/traffic.h"

#include <algorithm>

namespace p2p_link {
namespace {

int32_t ClampToInt32(uint64_t number) {
  return static_cast<int32_t>(std::min<uint64_t>(number, INT32_MAX));
}

int32_t BytesPerSecond(uint64_t bytes, base::milliseconds duration) {
  return ClampToInt32(bytes * 1000 / (duration.count() + 1));
}

}  // namespace

void Traffic::Direction::ResetCounters() {
  intervalBytes = totalBytes = 0;
  rates = {};
  maxRate = 0;
}

void Traffic::Direction::EndInterval(base::milliseconds duration) {
  const uint64_t bytes = intervalBytes.exchange(0);
  totalBytes += bytes;
  std::ranges::rotate(rates, rates.end() - 1);
  rates[0] = BytesPerSecond(bytes, duration);
  maxRate = std::max(maxRate, rates[0]);
}

int32_t Traffic::Direction::AverageBytesPerSecond(base::milliseconds duration) const {
  return BytesPerSecond(totalBytes, duration);
}

int32_t Traffic::Direction::MinBytesPerSecond(int intervalCount) const {
  return *std::min_element(rates.begin(), rates.begin() + intervalCount);
}

void Traffic::RestartByteCounters(Time now) {
  start_ = lastReport_ = now;
  intervalCount_ = 0;
  received_.ResetCounters();
  sent_.ResetCounters();
}

iot_bandwidth_stat_t Traffic::FinishStatisticsInterval(Time now) {
  const auto length = std::chrono::duration_cast<base::milliseconds>(now - lastReport_);
  const auto age = std::chrono::duration_cast<base::milliseconds>(now - start_);
  received_.EndInterval(length);
  sent_.EndInterval(length);
  lastReport_ = now;
  intervalCount_ = std::min<int>(intervalCount_ + 1, received_.rates.size());

  iot_bandwidth_stat_t report{.rx_avg = received_.AverageBytesPerSecond(age),
                              .rx_max = received_.maxRate,
                              .rx_min = received_.MinBytesPerSecond(intervalCount_),
                              .rx_total = ClampToInt32(received_.totalBytes),
                              .tx_avg = sent_.AverageBytesPerSecond(age),
                              .tx_max = sent_.maxRate,
                              .tx_min = sent_.MinBytesPerSecond(intervalCount_),
                              .tx_total = ClampToInt32(sent_.totalBytes)};
  std::ranges::copy(received_.rates, report.rx_rate);
  std::ranges::copy(sent_.rates, report.tx_rate);
  return report;
}

}  // namespace p2p_link
