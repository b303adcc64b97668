#include "device_link/transfer/transfer.h"

#include "base/clock.h"
#include "base/log.h"
#include "device_link/transfer/rdt.h"
#include "device_link/transfer/tcp.h"
#include "device_link/transfer/websocket.h"

namespace device_link {
namespace {

// Stands for a kind that this system doesn't have: its connects fail at once.
class Unavailable final : public Transfer {
 public:
  int Connect(const std::string&, uint16_t, const std::string&) override {
    base::deviceLog(base::kLogResult, "transfer Connect: not available");
    return -1;
  }
  int SendData(std::span<const uint8_t>) override { return -1; }
  void Close() override {}
};

}  // namespace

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
  if (type == Transfer::kTcp) return std::make_unique<TransferTcp>(sink);
  if (type == Transfer::kRdt) return std::make_unique<TransferRdt>(sink);
  if (type == Transfer::kWebSocket) return std::make_unique<TransferWebSocket>(sink);
  return std::make_unique<Unavailable>();
}

}  // namespace device_link
