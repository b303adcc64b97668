// Messages to a device with a 20-character id, which is found by that alone.
#pragma once

#include <mutex>
#include <thread>

#include "device_link/transfer/transfer.h"
#include "uidl/rdt/rdt_channel.h"

namespace device_link {

class TransferRdt final : public Transfer {
 public:
  explicit TransferRdt(TransferSink& sink) : sink_(sink) {}
  ~TransferRdt() override { Close(); }

  // The kit looks for a new way out. Its sessions have lost theirs.
  static void ResetNetwork();

  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  int SendData(std::span<const uint8_t> message) override;
  void TrySend(std::span<const uint8_t> message) override;
  void Close() override;
  FlowData GetAvgFlowData() const override { return flow_.GetAvgFlowData(); }

 private:
  void RecvThread();
  std::shared_ptr<uidl::RdtChannel> Channel();

  TransferSink& sink_;
  FlowCounter flow_;
  std::atomic<bool> closing_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<uidl::RdtChannel> channel_;
  std::thread thread_;

  std::mutex sendMutex_;  // keeps messages whole
};

}  // namespace device_link
