#include "device_link/transfer/transfer.h"

#include "base/clock.h"

namespace device_link {

void FlowCounter::ResetFlowData() {
  sent_ = 0;
  received_ = 0;
  start_ = base::clock_ms();
}

FlowData FlowCounter::GetAvgFlowData() const {
  const float elapsed = static_cast<float>(base::clock_ms() - start_ + 1);
  return {static_cast<float>(sent_ + 1) / elapsed, static_cast<float>(received_ + 1) / elapsed};
}

}  // namespace device_link
