#include "p2p_link/link/traffic.h"

#include <algorithm>

namespace p2p_link {
namespace {

int32_t Clamped(uint64_t number) {
  return static_cast<int32_t>(std::min<uint64_t>(number, INT32_MAX));
}

int32_t PerSecond(uint64_t bytes, base::milliseconds time) {
  return Clamped(bytes * 1000 / (time.count() + 1));
}

}  // namespace

void Traffic::Way::Clear() {
  counted = total = 0;
  rates = {};
  most = 0;
}

void Traffic::Way::EndInterval(base::milliseconds length) {
  const uint64_t bytes = counted.exchange(0);
  total += bytes;
  std::ranges::rotate(rates, rates.end() - 1);
  rates[0] = PerSecond(bytes, length);
  most = std::max(most, rates[0]);
}

int32_t Traffic::Way::Average(base::milliseconds age) const {
  return PerSecond(total, age);
}

int32_t Traffic::Way::Least(int intervals) const {
  return *std::min_element(rates.begin(), rates.begin() + intervals);
}

void Traffic::Start(Time now) {
  start_ = last_ = now;
  intervals_ = 0;
  received_.Clear();
  sent_.Clear();
}

iot_bandwidth_stat_t Traffic::Report(Time now) {
  const auto length = std::chrono::duration_cast<base::milliseconds>(now - last_);
  const auto age = std::chrono::duration_cast<base::milliseconds>(now - start_);
  received_.EndInterval(length);
  sent_.EndInterval(length);
  last_ = now;
  intervals_ = std::min<int>(intervals_ + 1, received_.rates.size());

  iot_bandwidth_stat_t report{.rx_avg = received_.Average(age),
                              .rx_max = received_.most,
                              .rx_min = received_.Least(intervals_),
                              .rx_total = Clamped(received_.total),
                              .tx_avg = sent_.Average(age),
                              .tx_max = sent_.most,
                              .tx_min = sent_.Least(intervals_),
                              .tx_total = Clamped(sent_.total)};
  std::ranges::copy(received_.rates, report.rx_rate);
  std::ranges::copy(sent_.rates, report.tx_rate);
  return report;
}

}  // namespace p2p_link
