// Exchanges messages with a device that is found by its 20-character id. Uses an RDT stream of the
// UIDL library.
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

  // Must be called when the network has changed. Opens a new UDP socket for the UIDL library, whose
  // existing sessions have lost their route to the device.
  static void ReopenUdpSocket();

  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  int SendData(std::span<const uint8_t> message) override;
  void TrySend(std::span<const uint8_t> message) override;
  void Close() override;
  FlowData GetAvgFlowData() const override { return flow_.GetAvgFlowData(); }

 private:
  void RecvThread();
  std::shared_ptr<uidl::RdtChannel> GetChannel();

  TransferSink& sink_;
  FlowCounter flow_;
  std::atomic<bool> closing_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<uidl::RdtChannel> channel_;
  std::thread thread_;

  std::mutex sendMutex_;  // locked while a message is sent, so that messages don't mix
};

}  // namespace device_link
