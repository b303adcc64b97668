#include "device_link/transfer/transfer.h"

namespace device_link {

void FlowCounter::ResetFlowData() {
  sent_ = 0;
  received_ = 0;
  start_ = base::Clock::now();
}

FlowData FlowCounter::GetAvgFlowData() const {
  const auto time =
      std::chrono::duration_cast<base::milliseconds>(base::Clock::now() - start_.load());
  const float elapsed = static_cast<float>(time.count() + 1);
  return {static_cast<float>(sent_ + 1) / elapsed, static_cast<float>(received_ + 1) / elapsed};
}

}  // namespace device_link
