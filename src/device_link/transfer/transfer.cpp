#include "device_link/transfer/transfer.h"

#include "base/clock.h"
#include "device_link/transfer/rdt.h"
#include "device_link/transfer/tcp.h"
#include "device_link/transfer/websocket.h"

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

std::unique_ptr<Transfer> CreateTransferInstance(Transfer::_enTransferType type,
                                                 TransferSink& sink) {
  switch (type) {
    case Transfer::kTcp:
      return std::make_unique<TransferTcp>(sink);
    case Transfer::kRdt:
      return std::make_unique<TransferRdt>(sink);
    case Transfer::kWebSocket:
      return std::make_unique<TransferWebSocket>(sink);
  }
  return nullptr;
}

}  // namespace device_link
